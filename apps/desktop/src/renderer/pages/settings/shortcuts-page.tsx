/*
 * Shows the keyboard shortcuts as a settings page, with one card for each group and one row for
 * each shortcut. The groups come from two builders: one reads the default hotkeys of the
 * registered actions, the other spells out the keys that lists and text fields handle themselves.
 * Both return a record from card title to rows, so the page can merge them and draw every row
 * alike.
 */
import type { SendMessageKey } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { formatHotkeyDisplay } from '@/actions/hotkeys.ts';
import { actionsByCategory } from '@/actions/index.ts';
import { inputSettingsAtom } from '@/components/input/input-settings.ts';
import { SettingsRow } from '@/components/settings/settings-row.tsx';
import { Kbd, KbdGroup } from '@/components/ui/kbd.tsx';
import { t } from '@/i18n/index.ts';
import { CardSection } from './page-parts.tsx';

type Shortcut = [description: string, keys: string[]];

export function ShortcutsPage() {
  const { sendMessageKey } = useAtomValue(inputSettingsAtom);
  // On an equal title, the later record replaces the whole group and adds nothing to it.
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

/**
 * Formats the parts of a hotkey one by one, so `mod+k` gives a row with two key caps.
 */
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
  // Any value other than `enter` means that the modifier with Enter sends and Enter alone starts a
  // new line. Both rows below follow this one flag, so they cannot claim the same keys.
  const enterSends = sendKey === 'enter';
  const texts = t((all) => all.shortcuts);
  return {
    [texts.listNavigation]: [
      [texts.navigateItems, ['↑', '↓']],
      [texts.goFirst, ['Home']],
      [texts.goLast, ['End']],
    ],
    [texts.sessionList]: [
      [texts.focusInput, ['Enter']],
      [texts.openContextMenu, ['Right-click']],
    ],
    [texts.chatInput]: [
      [texts.sendMessage, enterSends ? ['Enter'] : [formatHotkeyDisplay('mod'), 'Enter']],
      [texts.newLine, enterSends ? ['Shift', 'Enter'] : ['Enter']],
      [texts.closeDialog, ['Esc']],
    ],
  };
}
