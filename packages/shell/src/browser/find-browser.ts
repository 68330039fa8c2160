/*
 * Looks for a browser by testing whether candidate files exist, in order of preference, and starts
 * none of them. The candidates are either the one path from the environment or a list for the
 * current platform. When the search gives null, the error class builds the Japanese message for
 * the person, with advice on what to install.
 */
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Returns the program of an installed Chromium-family browser, or null. If `named` is set, no other place is searched. */
export function findBrowser(named = process.env['TOLVAN_BROWSER']): string | null {
  // An empty `named` counts as not set. A `named` file that does not exist gives null.
  return (named ? [named] : usualPlaces()).find((file) => existsSync(file)) ?? null;
}

export class BrowserMissingError extends Error {
  /**
   * Has the same default as `findBrowser`. A caller that passes `named` there must pass it here
   * too, or the message describes another search.
   */
  constructor(named = process.env['TOLVAN_BROWSER']) {
    super(
      named
        ? `${named} にブラウザがありません。`
        : `ブラウザが見つかりません。${adviceFor(process.platform)}インストールしてください。`,
    );
    this.name = 'BrowserMissingError';
  }
}

/**
 * Returns the first half of a sentence. It ends in a particle, so that 「インストールしてください。」 can follow
 * directly.
 */
function adviceFor(platform: NodeJS.Platform): string {
  if (platform === 'linux' && existsSync('/etc/debian_version')) return 'Chromium を `apt install chromium` で';
  if (platform === 'linux') return 'Chromium をシステムのパッケージ管理で';
  return 'Google Chrome、Microsoft Edge、Chromium のいずれかを';
}

function usualPlaces(): string[] {
  if (process.platform === 'darwin') {
    const names = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];
    return names.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
  }
  if (process.platform === 'win32') {
    const programs = [
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ];
    // A variable that is not set becomes an empty list, which `flatMap` drops, so `join` gets no
    // `undefined`.
    const folders = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'].flatMap((name) => process.env[name] ?? []);
    return programs.flatMap((program) => folders.map((folder) => join(folder, program)));
  }
  const names = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge', 'brave-browser'];
  // Snap's Chromium comes last, because it may not be allowed to use our profile folder.
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter((folder) => folder !== '/snap/bin');
  // Names are the outer loop, so `chromium` in the last folder of PATH wins over
  // `google-chrome-stable` in the first.
  return [...names, 'chromium-browser']
    .flatMap((name) => folders.map((folder) => join(folder, name)))
    .concat('/snap/bin/chromium');
}
