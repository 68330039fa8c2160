import { join } from 'node:path';
import { createTray, getLoginItem, setLoginItem, type Tray } from '@zorva-agent/shell';
import { application } from './application.ts';
import { mainLog } from './logger.ts';
import type { WindowManager } from './window-manager.ts';

/**
 * Sets whether the application starts when the user logs in. After such a start, it opens no window and only shows its
 * tray icon.
 */
export function setAutoLaunch(isOn: boolean): Promise<void> {
  return setLoginItem(application, { isOn, startsHidden: true });
}

/** Creates the tray icon. A click on it brings a window to the front, or opens one if there is none. */
export async function createSystemTray(windows: WindowManager, quit: () => void): Promise<Tray> {
  const show = () => void windows.focusOrCreateWindow();
  const tray = createTray({
    id: application.id,
    title: application.name,
    tooltip: 'Tolvan Rudozivori - Agents Running',
    icon: join(application.programFolder, 'resources', 'tray-icon.png'),
    menu: [
      { kind: 'action', label: 'Show Window', onClick: show },
      { kind: 'separator' },
      {
        kind: 'check',
        label: 'Auto-Launch at Login',
        isChecked: await getLoginItem(application),
        onToggle: (isOn) =>
          setAutoLaunch(isOn).catch((error: unknown) => mainLog.error('Failed to set the login item:', error)),
      },
      { kind: 'separator' },
      { kind: 'action', label: 'Quit Tolvan Rudozivori', onClick: quit },
    ],
    onActivate: show,
  });
  mainLog.info('System tray initialized');
  return tray;
}
