import type { PageLink } from './types.ts';

/**
 * esbuild's options for the files of `ShellOptions.pageScripts`: `page/index.ts` of this package, and the application's
 * own script. The shell puts both scripts into one function, as shown below. So the application's script can use the
 * variable `link` (`declare const link: PageLink`), but the other scripts of the page can use neither the link nor its
 * ticket.
 *
 *     ((shellPage) => {
 *       (() => { … shellPage.link = … })();
 *       const { link } = shellPage;
 *       (() => { … link.call(…) … })();
 *     })({ ticket: '…', … });
 */
export const pageScriptOptions = { bundle: true, format: 'iife', platform: 'browser', target: 'chrome120' } as const;

/** The data that the shell's script receives. The shell's script adds `link` to it for the application's script. */
export interface PageSetup {
  /** Only pages of this origin get a link. */
  origin: string;
  /** The empty page that a new window shows at first. It gets no link. */
  blankPage: string;
  linkAddress: string;
  ticket: string;
  isDevelopment: boolean;
  versions: PageLink['versions'];
  link?: PageLink;
}

export function joinPageScripts([shellScript, ...others]: string[], setup: PageSetup): string {
  return `((shellPage) => {
'use strict';
if (window !== window.top || location.origin !== shellPage.origin || location.href === shellPage.blankPage) return;
${shellScript}
const { link } = shellPage;
${others.join('\n')}
})(${JSON.stringify(setup)});`;
}
