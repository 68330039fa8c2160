/*
 * Explains labels and lists those of the active workspace, first as a hierarchy and then by their
 * rules for automatic use. Both tables receive the same label data, since the rules are part of
 * the labels. The data comes from atoms, and changes are made through the edit actions in the
 * section headers rather than in the tables.
 */
import { useAtomValue } from 'jotai';
import { labelsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import type { EditContextKey } from '@/components/chat/edit-popover/edit-contexts.ts';
import { AutoRulesDataTable } from '@/components/info/auto-rules-data-table.tsx';
import { LabelsDataTable } from '@/components/info/labels-data-table.tsx';
import { SettingsCardNote } from '@/components/settings/settings-card.tsx';
import { EditAction } from '../edit-action.tsx';
import { AboutSection, CardSection, NotLoaded, TABLE_OPTIONS } from './page-parts.tsx';

export function LabelsSettingsPage() {
  const workspace = useAtomValue(activeWorkspaceAtom);
  const labels = useAtomValue(labelsAtom);
  const isLoaded = useAtomValue(workspaceData.labels.isLoadedAtom);
  // The loaded flag is needed because an empty list could also mean that the workspace has no
  // labels, and the note about missing labels would then appear too early. Without a workspace
  // there is nothing to wait for, so the page is drawn at once instead of showing a spinner for
  // ever.
  if (workspace && !isLoaded) return <NotLoaded />;
  // Gives no action when there is no workspace, as the edit needs its root path as the location.
  const edit = (key: EditContextKey) =>
    workspace && <EditAction editKey={key} location={workspace.rootPath} opensSession />;
  return (
    <>
      <AboutSection title="ラベルについて" feature="labels">
        <p>
          ラベルは、色付きタグでセッションを整理するための機能です。プロジェクト・トピック・優先度などで会話を分類すると、あとから関連セッションを絞り込みやすくなります。
        </p>
        <p>
          {'各ラベルには、必要に応じて型付きの '}
          <strong>値</strong>
          {
            '（文字列・数値・日付）を持たせられます。たとえば「priority=3」や「due=日付」のように、構造化メタデータとして扱えます。'
          }
        </p>
        <p>
          <strong>自動適用ルール</strong>
          {
            'を使うと、メッセージが正規表現に一致したときにラベルを自動付与できます。たとえば Linear の issue URL を貼ると、プロジェクト名や issue ID を自動でタグ付けできます。'
          }
        </p>
      </AboutSection>
      <CardSection
        title="ラベル階層"
        description="このワークスペースに設定されたすべてのラベルです。ラベルは入れ子にしてグループ化できます。"
        action={edit('edit-labels')}
      >
        {labels.length > 0 ? (
          <LabelsDataTable data={labels} fullscreenTitle="ラベル階層" {...TABLE_OPTIONS} />
        ) : (
          <SettingsCardNote>
            <p>ラベルが設定されていません。</p>
            <small>
              ラベルはエージェントから作成するか、ワークスペース内の <code>labels/config.json</code>{' '}
              を編集して追加できます。
            </small>
          </SettingsCardNote>
        )}
      </CardSection>
      <CardSection
        title="自動適用ルール"
        description="ユーザーメッセージに一致したときにラベルを自動適用する正規表現ルールです。例: Linear issue URL を貼ると、プロジェクト名や issue ID を自動付与。"
        action={edit('edit-auto-rules')}
      >
        <AutoRulesDataTable data={labels} fullscreenTitle="自動適用ルール" {...TABLE_OPTIONS} />
      </CardSection>
    </>
  );
}
