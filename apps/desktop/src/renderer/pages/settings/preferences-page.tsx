/*
 * Edits the personal profile that the agent uses to adapt its answers. A hook owns the form, the
 * file path and the saving, and this page only binds its fields to inputs. The notes can also be
 * changed through an edit action, after which the profile is read again.
 */
import { SettingsInput, SettingsTextarea } from '@/components/settings/settings-input.tsx';
import { Button } from '@/components/ui/button.tsx';
import { openFileExternal } from '@/hooks/useLinkInterceptor.ts';
import type { Profile } from '../../../shared/records.ts';
import { EditAction } from '../edit-action.tsx';
import { CardSection, NotLoaded } from './page-parts.tsx';
import { usePreferences } from './use-preferences.ts';

export function PreferencesPage() {
  const { form, path, error, change, leave, reload } = usePreferences();
  // The path can be known although the form is not, and then the person can open the file and
  // repair it by hand. NotLoaded shows these buttons only together with an error.
  if (!form || !path) {
    return (
      <NotLoaded error={error}>
        {path && (
          <Button variant="outline" size="sm" onClick={() => void openFileExternal(path)}>
            ファイルを編集
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => void reload()}>
          再読み込み
        </Button>
      </NotLoaded>
    );
  }

  // Connects one profile field to an input. A keystroke in the city field calls `change({ city:
  // value })`, so the other fields are not passed along, and losing the focus calls `leave`.
  const bind = (field: keyof Profile) => ({
    inCard: true,
    value: form[field],
    onChange: (value: string) => change({ [field]: value }),
    onBlur: leave,
  });
  // Called as a plain function and not used as a component. A component defined here would be a
  // new type on each render, so React would remount the input and the focus would be lost while
  // typing.
  const input = (field: keyof Profile, label: string, description: string, placeholder: string) => (
    <SettingsInput {...{ label, description, placeholder }} {...bind(field)} />
  );

  return (
    <>
      <CardSection title="基本情報" description="Tolvan Agents があなた向けに応答を調整するための情報です。">
        {input('name', '名前', 'Tolvan Agents があなたを呼ぶときの名前です。', 'あなたの名前')}
        {input('timezone', 'タイムゾーン', '「明日」「来週」などの相対日付の解釈に使います。', '例: Asia/Tokyo')}
        {input('language', '言語', 'Tolvan Agents の応答に使う希望言語です。', '例: 日本語')}
      </CardSection>
      <CardSection title="位置情報" description="天気・現地時刻・地域文脈など、位置情報を使う応答に利用します。">
        {input('city', '市区町村', 'ローカル情報や文脈に使う地域名です。', '例: 千代田区')}
        {input('country', '国', '地域フォーマットや文脈に使う国名です。', '例: 日本')}
      </CardSection>
      <CardSection
        title="メモ"
        description="Tolvan Agents があなたの好みを理解しやすくなる自由記述メモです。"
        action={<EditAction editKey="preferences-notes" location={path} onClose={reload} />}
      >
        <SettingsTextarea
          aria-label="メモ"
          rows={5}
          placeholder="Tolvan Agents に共有したい追加情報を自由に記入してください..."
          {...bind('notes')}
        />
      </CardSection>
    </>
  );
}
