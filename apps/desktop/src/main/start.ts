import { join } from 'node:path';
import { explainFailure, hasCode } from '@zorva-agent/core/utils';
import { removeClientSettings } from '@zorva-agent/shared/auth/client-settings';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import {
  alertThroughDesktop,
  BrowserMissingError,
  claimInstance,
  Shell,
  startHiddenArgument,
} from '@zorva-agent/shell';
import { application } from './application.ts';
import { handleUncaughtFailures } from './crash-reports.ts';
import type { Lifecycle } from './lifecycle.ts';
import { mainLog, startLogging } from './logger.ts';
import type { ShellEnvNote } from './shell-env.ts';
import { UNTRIED_EXIT } from './updates/launch-note.ts';
import { watchTrial } from './updates/trial-watch.ts';
import { loadWindowState, USUAL_SIZE } from './window-state.ts';

const shellFolder = join(CONFIG_DIR, 'shell');

/** Starts the application. Loads most of its program while the browser starts. */
export async function start(shellEnvNotes: ShellEnvNote[]): Promise<void> {
  let lifecycle: Lifecycle | undefined;
  const argv = process.argv.slice(2);
  const earlyStarts: string[][] = [];
  const instance = await claimInstance(shellFolder, { argv, cwd: process.cwd() }, (other) => {
    if (lifecycle) lifecycle.onSecondStart(other.argv);
    else earlyStarts.push(other.argv);
  }).catch((error: unknown) => {
    // For example, the configuration folder cannot be written.
    return endWithAlert(describeFailure(error));
  });
  if (!instance) exitUntried(0); // the running instance has received the command line of this start

  removeClientSettings();
  const endWatch = application.isOnTrial ? watchTrial() : undefined;
  startLogging();
  handleUncaughtFailures();
  for (const { level, text } of shellEnvNotes) mainLog[level](text);

  const shell = createShell();
  try {
    const preparing = import('./lifecycle.ts').then(({ Lifecycle }) => new Lifecycle(shell, instance));
    const firstBounds = argv.includes(startHiddenArgument)
      ? undefined
      : (loadWindowState()?.windows[0]?.bounds ?? USUAL_SIZE);
    const [running] = await Promise.all([preparing, shell.start(firstBounds)]);
    await running.start(argv);
    void endWatch?.();
    lifecycle = running;
    for (const early of earlyStarts) running.onSecondStart(early);
  } catch (error) {
    const isOwnFault = !(error instanceof BrowserMissingError) && !hasCode(error, 'ENOSPC', 'EDQUOT', 'EROFS');
    if (isOwnFault) mainLog.error('Failed to initialize app:', error);
    instance.release();
    await shell.dispose();
    if (application.isOnTrial && isOwnFault) {
      process.stderr.write(`${describeFailure(error)}\n`);
      process.exit(1); // tells the launcher to start the former version
    }
    void endWatch?.(); // stops the time limit, because the alert below stays open until somebody has read it
    await endWithAlert(describeFailure(error));
  }
}

function describeFailure(error: unknown): string {
  return error instanceof BrowserMissingError ? error.message : `起動できません。${explainFailure(error)}`;
}

/**
 * Writes the message to the terminal, because the log may be turned off, and ends the process. A release usually has no
 * terminal, so it also shows the message on the desktop.
 */
async function endWithAlert(message: string): Promise<never> {
  process.stderr.write(`${message}\n`);
  if (application.isPackaged) await alertThroughDesktop(application.name, message);
  exitUntried(1);
}

/**
 * Ends the process before the application has started, for a reason that is not a fault of this version. If this is the
 * first start of a new version, the exit code makes the launcher try the version again at the next start.
 */
function exitUntried(exitCode: 0 | 1): never {
  process.exit(application.isOnTrial ? UNTRIED_EXIT + exitCode : exitCode);
}

function createShell(): Shell {
  const { id, icon, programFolder, isPackaged, isHeadless } = application;
  const pagesDir = join(programFolder, 'renderer');
  const devServer = isPackaged ? undefined : process.env.DEV_SERVER_URL;
  return new Shell({
    id,
    name: 'Tolvan Agents',
    icon,
    dataDir: shellFolder,
    pagesDir,
    devServer,
    appearanceScript: devServer ? undefined : join(pagesDir, 'appearance.js'),
    pageScripts: [join(programFolder, 'page-link.js'), join(programFolder, 'bridge.js')],
    schemes: { thumbnail: async (url) => (await import('./pictures.ts')).serveThumbnail(url) },
    headless: isHeadless,
    debuggingPort: process.env.TOLVAN_DEBUGGING_PORT === '1',
  });
}
