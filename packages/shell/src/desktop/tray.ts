import { LinuxTray } from './tray-linux.ts';
import type { TrayOptions } from './tray-options.ts';
import { ScriptTray } from './tray-script.ts';

export interface Tray {
  /**
   * Whether the desktop shows the icon now. This can change, because the desktop's panel may start or end later than
   * the application. Some desktops never show an icon.
   */
  readonly isShown: boolean;
  remove(): void;
}

/** Creates the tray icon, which appears as soon as the desktop can show it. */
export function createTray(options: TrayOptions): Tray {
  const menu = options.menu.map((item) => ({ ...item }));
  const click = (index: number) => {
    const item = menu[index];
    if (item?.kind === 'action') item.onClick();
    if (item?.kind === 'check') {
      item.isChecked = !item.isChecked;
      item.onToggle(item.isChecked);
    }
  };
  const Icon = process.platform === 'linux' ? LinuxTray : ScriptTray;
  const icon = new Icon({ ...options, menu }, click);
  let isRemoved = false;
  return {
    get isShown() {
      return icon.isShown && !isRemoved;
    },
    remove() {
      isRemoved = true;
      icon.remove();
    },
  };
}
