export type { Application } from './application.ts';
export { chooseFolderWithSystem } from './folder-dialog.ts';
export { setLauncherBadge } from './launcher-badge.ts';
export { getLoginItem, type LoginItem, setLoginItem, startHiddenArgument } from './login-item.ts';
export { openPath, openUrl, revealPath } from './open-externally.ts';
export { claimInstance, type CommandLine, type Instance } from './single-instance.ts';
export { createTray, type Tray } from './tray.ts';
export type { TrayItem, TrayOptions } from './tray-options.ts';
export { claimUrlScheme } from './url-scheme.ts';
