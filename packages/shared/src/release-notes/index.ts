import { join } from 'node:path';
import { copyBundledTexts, readBundledTexts } from '../directories/bundled-files.ts';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger } from '../utils/index.ts';
import { compareVersions } from '../version/index.ts';

const log = createLogger('release-notes');

interface ReleaseNote {
  version: string;
  content: string;
}

export const MAX_DISPLAY_NOTES = 10;

let isInitialized = false;
let bundledNotes: Map<string, string> | undefined;

/**
 * Copies the release notes into the configuration folder, where agents can read them. Only the first call in a process
 * has an effect.
 */
export function initializeReleaseNotes(): void {
  if (isInitialized) return;
  isInitialized = true;
  copyBundledTexts(getBundledNotes(), join(CONFIG_DIR, 'release-notes'));
  log.debug(`Synced ${getBundledNotes().size} release notes`);
}

export function getReleaseNotesList(): ReleaseNote[] {
  return [...getBundledNotes()]
    .map(([name, content]) => ({ version: name.slice(0, -'.md'.length), content }))
    .sort((a, b) => compareVersions(b.version, a.version))
    .slice(0, MAX_DISPLAY_NOTES);
}

export function getLatestReleaseVersion(): string | undefined {
  return getReleaseNotesList()[0]?.version;
}

/** Returns the newest notes as one text, for the release notes view. */
export function getCombinedReleaseNotes(): string {
  return getReleaseNotesList()
    .map(({ content }) => content)
    .join('\n\n---\n\n');
}

function getBundledNotes(): Map<string, string> {
  bundledNotes ??= new Map([...readBundledTexts('release-notes')].filter(([name]) => name.endsWith('.md')));
  return bundledNotes;
}
