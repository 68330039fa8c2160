import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { atomicWriteFileSync, createLogger, ensureFolder, isFolder, runGit } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from './layout.ts';

const log = createLogger('workspaces');

/** In the workspace's folder. */
export const EVENT_LOG_FILE = 'events.jsonl';

/**
 * Ignores the sessions' folders, but no name inside them. So a search of the repository leaves the sessions out, and a
 * search that starts in a session's folder finds all of its files.
 */
const IGNORED_SESSIONS = '/*\n';
/** Earlier versions wrote this pattern, which also hides a session's files from a search in its own folder. */
const IGNORED_EVERYWHERE = '*\n';

/**
 * Keeps conversations and the event log out of the commits of a repository that contains the workspace. Sources, skills,
 * statuses and labels stay visible, because people share them. So do the conversations if the repository already
 * contains some.
 */
export async function keepOutOfCommits(rootPath: string): Promise<void> {
  try {
    const hasRepository = isInRepository(rootPath);
    const sessions = getWorkspaceSessionsPath(rootPath);
    const ignoreFile = join(sessions, '.gitignore');
    if (existsSync(ignoreFile)) {
      if (readFileSync(ignoreFile, 'utf8') === IGNORED_EVERYWHERE) atomicWriteFileSync(ignoreFile, IGNORED_SESSIONS);
    } else if (isFolder(sessions)) {
      // Null if git fails. The next start then tries again, because the repository may contain conversations.
      const tracked = hasRepository ? await runGit(sessions, ['ls-files', '.']) : '';
      // The file also hides itself, and works if the repository is created later.
      if (tracked === '') atomicWriteFileSync(ignoreFile, IGNORED_SESSIONS);
    }
    if (hasRepository) await excludeEventLog(rootPath);
  } catch (error) {
    log.debug(`Cannot keep the sessions of ${rootPath} out of commits:`, error); // the drive may be read-only
  }
}

/** Does not start git, because this runs at every start, and most workspaces are in no repository. */
function isInRepository(folder: string): boolean {
  return existsSync(join(folder, '.git')) || (dirname(folder) !== folder && isInRepository(dirname(folder)));
}

/**
 * Uses the repository's local list of excluded files, because the event log is in the same folder as files that people
 * share.
 */
async function excludeEventLog(rootPath: string): Promise<void> {
  const output = await runGit(rootPath, ['rev-parse', '--git-path', 'info/exclude', '--show-prefix']);
  if (!output) return;
  const [exclude = '', prefix = ''] = output.split('\n');
  const file = resolve(rootPath, exclude);
  const pattern = `/${prefix.replace(/[\\*?[]/g, '\\$&')}${EVENT_LOG_FILE}`;
  if (existsSync(file) && readFileSync(file, 'utf8').split(/\r?\n/).includes(pattern)) return;
  ensureFolder(dirname(file));
  appendFileSync(file, `\n${pattern}\n`);
}
