import { fileURLToPath } from 'node:url';
import { createTray, type Tray } from '@zorva-agent/shell';
import type { WindowManager } from './window-manager.ts';

/** Keeps the application within reach while no window is open. */
export function createSystemTray(windows: WindowManager, quit: () => void): Tray {
  return createTray({
    id: 'tolvan-agents',
    title: 'Tolvan Rudozivori',
    tooltip: 'Tolvan Rudozivori - Agents Running',
    icon: fileURLToPath(new URL('resources/tray-icon.png', import.meta.url)),
    menu: [
      { kind: 'action', label: 'Show Window', onClick: () => windows.showWindow() },
      { kind: 'separator' },
      { kind: 'action', label: 'Quit Tolvan Rudozivori', onClick: quit },
    ],
    onActivate: () => windows.showWindow(),
  });
}
