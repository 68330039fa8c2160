/*
 * Offers the typing aids of the chat input and the choice of the key that sends a message. All
 * three values are settings loaded over `window.appBridge`, and nothing can be changed until each
 * has arrived. A change goes straight to the setter of its setting, without a save step.
 */
import { SettingsMenuSelectRow } from '@/components/settings/settings-menu-select.tsx';
import { useSetting } from '@/hooks/use-setting.ts';
import { isMac } from '@/lib/platform.ts';
import { CardSection, NotLoaded, SwitchRow } from './page-parts.tsx';

/**
 * Each description names the key that makes a line break under that choice. The platform changes
 * only the label: the stored value is `cmd-enter` on every system.
 */
const SEND_KEYS = [
  { value: 'enter', label: 'Enter', description: '改行は Shift+Enter' },
  { value: 'cmd-enter', label: isMac ? '⌘ Enter' : 'Ctrl+Enter', description: '改行は Enter' },
] as const;

export function InputSettingsPage() {
  const { appBridge } = window;
  const capitalisation = useSetting(appBridge.getAutoCapitalisation, appBridge.setAutoCapitalisation);
  const spellCheck = useSetting(appBridge.getSpellCheck, appBridge.setSpellCheck);
  const sendKey = useSetting(appBridge.getSendMessageKey, appBridge.setSendMessageKey);
  // Switches that are off hold `false`, so only `undefined` counts as not loaded. Past this check,
  // the empty-string fallback for the send key is not reached.
  const missing = [capitalisation, spellCheck, sendKey].find(({ value }) => value === undefined);
  if (missing) return <NotLoaded error={missing.error} />;
  return (
    <>
      <CardSection title="入力" description="チャット入力欄の文字入力動作を設定します。">
        <SwitchRow
          label="先頭文字の自動大文字化"
          description="メッセージ入力時に先頭の英字を自動で大文字にします。"
          setting={capitalisation}
        />
        <SwitchRow label="スペルチェック" description="入力中のスペルミスに下線を表示します。" setting={spellCheck} />
      </CardSection>
      <CardSection title="送信" description="メッセージ送信キーを設定します。">
        <SettingsMenuSelectRow
          label="送信キー"
          description="メッセージ送信に使うショートカット"
          options={SEND_KEYS}
          value={sendKey.value ?? ''}
          onValueChange={sendKey.set}
        />
      </CardSection>
    </>
  );
}
