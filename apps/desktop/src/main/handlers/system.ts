import { homedir } from 'node:os';
import { getCombinedReleaseNotes, getLatestReleaseVersion } from '@zorva-agent/shared/release-notes';
import { runGit } from '@zorva-agent/shared/utils';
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
  return (folder && (await runGit(folder, ['rev-parse', '--abbrev-ref', 'HEAD']))) || null;
}
