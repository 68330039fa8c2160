import type { SendMessageKey } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { formatHotkeyDisplay } from '@/actions/hotkeys.ts';
import { actionsByCategory } from '@/actions/index.ts';
import { inputSettingsAtom } from '@/components/input/input-settings.ts';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { Kbd, KbdGroup } from '@/components/ui/kbd.tsx';
import { CardSection } from './page-parts.tsx';

type Shortcut = [description: string, keys: string[]];

export function ShortcutsPage() {
  const { sendMessageKey } = useAtomValue(inputSettingsAtom);
  return Object.entries({ ...actionShortcuts(), ...componentShortcuts(sendMessageKey) }).map(([title, shortcuts]) => (
    <CardSection key={title} title={title}>
      {shortcuts.map(([description, keys]) => (
        <SettingsRow key={description + keys.join()} label={description} className="py-2.5">
          <KbdGroup>
            {keys.map((key) => (
              <Kbd key={key} className="h-6 min-w-6 border px-1.5">
                {key}
              </Kbd>
            ))}
          </KbdGroup>
        </SettingsRow>
      ))}
    </CardSection>
  ));
}

function actionShortcuts(): Record<string, Shortcut[]> {
  return Object.fromEntries(
    Object.entries(actionsByCategory).map(([category, actions]) => [
      category,
      actions.map(({ label, defaultHotkey }): Shortcut => [label, defaultHotkey.split('+').map(formatHotkeyDisplay)]),
    ]),
  );
}

/** The shortcuts that lists and text fields handle themselves. */
function componentShortcuts(sendKey: SendMessageKey): Record<string, Shortcut[]> {
  const enterSends = sendKey === 'enter';
  return {
    リスト操作: [
      ['項目を移動', ['↑', '↓']],
      ['先頭へ移動', ['Home']],
      ['末尾へ移動', ['End']],
    ],
    セッション一覧: [
      ['チャット入力へフォーカス', ['Enter']],
      ['コンテキストメニューを開く', ['Right-click']],
    ],
    チャット入力: [
      ['メッセージ送信', enterSends ? ['Enter'] : [formatHotkeyDisplay('mod'), 'Enter']],
      ['改行', enterSends ? ['Shift', 'Enter'] : ['Enter']],
      ['ダイアログを閉じる / 入力フォーカス解除', ['Esc']],
    ],
  };
}
