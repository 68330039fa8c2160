/*
 * Shows which tools, commands and paths the permission rules cover, first for the whole app and
 * then for the active workspace. Each set is loaded over the bridge, turned into table rows and
 * drawn by the same section component, which also handles a damaged file and an empty one. The
 * page needs the defaults before it draws anything, while the workspace part loads on its own and
 * appears later.
 */
import type { PermissionsConfigFile } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { type ReactNode, useMemo } from 'react';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { DamagedPermissions } from '@/components/info/damaged-permissions.tsx';
import { buildPermissionRows, type PermissionList } from '@/components/info/permission-rows.ts';
import { PermissionsDataTable } from '@/components/info/permissions-data-table.tsx';
import { SettingsCardNote } from '@/components/settings/settings-card.tsx';
import { useLoaded } from '@/hooks/use-setting.ts';
import { EditAction } from '../edit-action.tsx';
import { AboutSection, CardSection, NotLoaded, TABLE_OPTIONS } from './page-parts.tsx';

/**
 * The record type demands a text for every kind of list, so a new kind does not compile until it
 * has one here.
 */
const CUSTOM_COMMENTS: Record<PermissionList, string> = {
  blockedTools: 'カスタムでブロックされたツール',
  allowedBashPatterns: 'カスタム Bash パターン',
  allowedMcpPatterns: 'カスタム MCP パターン',
  allowedApiEndpoints: 'カスタム API エンドポイント',
  allowedWritePaths: '書き込み許可パス',
};

export function PermissionsSettingsPage() {
  const { appBridge } = window;
  const workspace = useAtomValue(activeWorkspaceAtom);
  const defaults = useLoaded(appBridge.getDefaultPermissionsConfig, appBridge.onDefaultPermissionsChanged);
  // Two different errors exist. This one means that the defaults could not be loaded and replaces
  // the whole page. The `error` inside the loaded value concerns the file and replaces only the
  // table in its section.
  if (!defaults.value) return <NotLoaded error={defaults.error} />;
  const { config, path, error } = defaults.value;
  return (
    <>
      <AboutSection title="権限について" feature="permissions">
        <p>
          {'権限設定は、エージェントにどこまで自律的に動かせるかを制御します。'}
          <strong>Explore</strong>
          {' モードでは読み取り・調査のみを許可し、変更前の調査に適しています。準備ができたら '}
          <strong>Execute</strong>
          {' モードに切り替えて、計画の実行を任せられます。'}
        </p>
        <p>おすすめの流れは、まず Explore で調査 → 提案された計画をレビュー → 問題なければ実行、です。</p>
      </AboutSection>
      <RulesSection
        title="デフォルト権限"
        description="Explore モードで許可されるアプリ共通のパターンです。この一覧にないコマンドはブロックされます。"
        action={<EditAction editKey="default-permissions" location={path} />}
        file={config}
        error={error}
        whenEmpty="デフォルト権限が見つかりません。"
      />
      {workspace && <WorkspaceRules key={workspace.id} id={workspace.id} rootPath={workspace.rootPath} />}
    </>
  );
}

/**
 * Mounted with the workspace id as its key, so switching workspaces starts with fresh state and
 * cannot show the previous workspace's rules under the new one.
 */
function WorkspaceRules({ id, rootPath }: { id: string; rootPath: string }) {
  const { appBridge } = window;
  const { value, error } = useLoaded(
    () => appBridge.getWorkspacePermissionsConfig(id),
    appBridge.onDefaultPermissionsChanged,
  );
  // Draws nothing while loading, since the page above is already visible. A `null` value passes
  // this check and leads to the note about missing custom rules.
  if (value === undefined && !error) return null;
  return (
    <RulesSection
      title="ワークスペースの追加設定"
      description="上記のアプリ既定ルールを拡張する、ワークスペース単位のパターン設定です。"
      action={<EditAction editKey="workspace-permissions" location={rootPath} opensSession usesDefaultModel />}
      file={value}
      error={error}
      comments={CUSTOM_COMMENTS}
      whenEmpty={
        <>
          <p>カスタム権限は設定されていません。</p>
          <small>
            ワークスペース内に <code>permissions.json</code> を作成すると、カスタムルールを追加できます。
          </small>
        </>
      }
    />
  );
}

interface RulesSectionProps {
  title: string;
  description: string;
  action: ReactNode;
  file?: PermissionsConfigFile | null;
  /** The reason why the permissions file cannot be used. */
  error?: string;
  /**
   * Left out for the app defaults; only the workspace rules pass their own texts.
   */
  comments?: typeof CUSTOM_COMMENTS;
  whenEmpty: ReactNode;
}

function RulesSection({ file, error, comments, whenEmpty, ...section }: RulesSectionProps) {
  // Runs before the error is looked at, so `file` may be missing here. The memo holds between
  // renders because `comments` is either undefined or a module constant, not a new object each
  // time.
  const rows = useMemo(() => buildPermissionRows(file, { comments }), [file, comments]);
  return (
    <CardSection {...section}>
      {error ? (
        <DamagedPermissions error={error} />
      ) : rows.length > 0 ? (
        <PermissionsDataTable data={rows} fullscreenTitle={section.title} {...TABLE_OPTIONS} />
      ) : (
        <SettingsCardNote>{whenEmpty}</SettingsCardNote>
      )}
    </CardSection>
  );
}
