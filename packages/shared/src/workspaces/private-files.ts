import { appendFileSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { atomicWriteFileSync, createLogger, ensureFolder, isFolder, runGit } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from './layout.ts';

const log = createLogger('workspaces');

/** In the workspace's folder. */
export const EVENT_LOG_FILE = 'events.jsonl';

// These patterns ignore the sessions' folders, but no name inside them. So a search of the repository leaves the sessions
// out, and a search that starts in a session's folder finds all of its files.
const IGNORE_ALL = '/*\n';
/** For a folder that also contains other files, such as the source code of a project. */
const IGNORE_DATED = '/.gitignore\n/[0-9][0-9][0-9][0-9][0-9][0-9]-*/\n';
/** The last one is from earlier versions. It also hides a session's files from a search in its own folder. */
const OWN_PATTERNS = [IGNORE_ALL, IGNORE_DATED, '*\n'];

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
    const written = existsSync(ignoreFile) ? readFileSync(ignoreFile, 'utf8') : undefined;
    if (isFolder(sessions) && (written === undefined || OWN_PATTERNS.includes(written))) {
      const pattern = readdirSync(sessions).every(isSession(sessions)) ? IGNORE_ALL : IGNORE_DATED;
      // Null if git fails. The next start then tries again, because the repository may contain conversations.
      const mustAsk = hasRepository && written === undefined;
      const shared = mustAsk ? await runGit(sessions, ['ls-files', '*/session.jsonl']) : '';
      // The file also hides itself, and works if the repository is created later.
      if (shared === '' && pattern !== written) atomicWriteFileSync(ignoreFile, pattern);
    }
    if (hasRepository) await excludeEventLog(rootPath);
  } catch (error) {
    log.debug(`Cannot keep the sessions of ${rootPath} out of commits:`, error); // the drive may be read-only
  }
}

/** Also returns true for hidden files, because some systems create them in every folder. */
function isSession(sessions: string) {
  return (name: string) => /^(?:\.|\d{6}-)/.test(name) || existsSync(join(sessions, name, 'session.jsonl'));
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
