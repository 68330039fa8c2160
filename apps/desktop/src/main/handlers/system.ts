import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { promisify } from 'node:util';
import { getCombinedReleaseNotes, getLatestReleaseVersion } from '@zorva-agent/shared/release-notes';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { checkGitBash, acceptGitBashPath, validateGitBashPath } from '../git-bash.ts';
import { taking, text } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers, Services } from './types.ts';

export function systemHandlers({ shell, windows }: Services) {
  return {
    [IPC_CHANNELS.GET_HOME_DIR]: () => homedir(),
    [IPC_CHANNELS.GET_RELEASE_NOTES]: () => getCombinedReleaseNotes(),
    [IPC_CHANNELS.GET_LATEST_RELEASE_VERSION]: () => getLatestReleaseVersion(),
    [IPC_CHANNELS.GET_GIT_BRANCH]: taking([text], (_, folder) => getGitBranch(folder)),

    [IPC_CHANNELS.GITBASH_CHECK]: () => checkGitBash(),
    [IPC_CHANNELS.GITBASH_BROWSE]: async (page) => {
      const window = windows.getWindow(page.id);
      const [path = null] = window ? await shell.chooseFiles(window, { extensions: ['exe'] }) : [];
      return path;
    },
    [IPC_CHANNELS.GITBASH_SET_PATH]: taking([text], (_, path) =>
      asOutcome('Git Bash path refused', async () => {
        const validation = await validateGitBashPath(path);
        if (!validation.valid) throw new Error(validation.error);
        acceptGitBashPath(validation.path);
      }),
    ),
  } satisfies Partial<Handlers>;
}

async function getGitBranch(folder: string): Promise<string | null> {
  if (!folder) return null;
  try {
    // Passes the folder as an argument and does not start git inside it. Otherwise Windows would run a program named
    // "git" from that folder.
    const args = ['-C', folder, 'rev-parse', '--abbrev-ref', 'HEAD'];
    const { stdout } = await promisify(execFile)('git', args, { timeout: 5000, windowsHide: true });
    return stdout.trim() || null;
  } catch {
    return null; // no repository, or no git
  }
}
