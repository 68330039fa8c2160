export { debuggingAddress } from './browser/browser.ts';
export { BrowserMissingError, findBrowser } from './browser/find-browser.ts';
export * from './desktop/index.ts';
export { Shell } from './shell.ts';
export type * from './types.ts';
export type { ShellPage } from './windows/shell-page.ts';
export type { ShellWindow } from './windows/shell-window.ts';
