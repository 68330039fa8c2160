import { LinuxTray } from './tray-linux.ts';
import type { TrayOptions } from './tray-options.ts';
import { ScriptTray } from './tray-script.ts';

export interface Tray {
  /**
   * Whether the desktop shows the icon at this moment. Some desktops have no place for one, and a panel may start after
   * the application, or end: so ask when it matters, such as when the last window closes.
   */
  readonly isShown: boolean;
  remove(): void;
}

/** The icon appears as soon as the desktop can show it. */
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
