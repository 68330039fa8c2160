// This file becomes `app/launch.js` in a release, and the release's launcher runs it. It starts the newest version that
// can start. It writes its messages to the terminal, because the log is not open yet.
/* oxlint-disable no-console */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { leaveLaunchNote, UNTRIED_EXIT } from './launch-note.ts';
import { readRelease, releasePaths } from './release.ts';
import { type StartableRelease, Versions } from './versions.ts';

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

const installedFolder = dirname(import.meta.dirname);
const versions = new Versions(join(CONFIG_DIR, 'updates'));

const release = readRelease(installedFolder);
if (!release) throw new Error(`${installedFolder} holds no whole release for ${process.platform}-${process.arch}`);
const installed: StartableRelease = { folder: installedFolder, release, isOnTrial: false };

const newest = versions.findNewerThan(release.version) ?? installed;
await start(newest.isOnTrial ? await tryOut(newest) : newest);

async function start(chosen: StartableRelease): Promise<void> {
  if (chosen.release.node !== installed.release.node) process.exit((await runApart(chosen)).exitCode);
  // If the version needs the same Node version, it runs in this process. Starting a second process would make every
  // start slower.
  const { main } = releasePaths(chosen.folder);
  leaveLaunchNote({ installedFolder, updatesFolder: versions.folder, isOnTrial: false });
  process.argv[1] = main;
  await import(pathToFileURL(main).href);
}

/**
 * Runs a new version for the first time, in a process of its own, and exits together with it. If the version cannot
 * start, returns the release to start instead.
 */
async function tryOut(update: StartableRelease): Promise<StartableRelease> {
  const { version } = update.release;
  const { exitCode, wasToldToEnd } = await runApart(update);
  if (exitCode === UNTRIED_EXIT || exitCode === UNTRIED_EXIT + 1) process.exit(exitCode - UNTRIED_EXIT);
  if (wasToldToEnd || !versions.isOnTrial(version)) process.exit(exitCode);
  console.error(`Version ${version} could not start. The former version takes its place.`);
  try {
    versions.failTrial(version);
  } catch (error) {
    console.error(`Failed to note that: ${String(error)}`);
    return installed;
  }
  return versions.findNewerThan(installed.release.version) ?? installed;
}

async function runApart({ folder, isOnTrial }: StartableRelease) {
  const { node, main } = releasePaths(folder);
  leaveLaunchNote({ installedFolder, updatesFolder: versions.folder, isOnTrial });
  let wasToldToEnd = false;
  let passOn = (_signal: NodeJS.Signals) => {};
  const onSignal = (signal: NodeJS.Signals) => {
    wasToldToEnd = true;
    passOn(signal);
  };
  for (const signal of SIGNALS) process.on(signal, onSignal);
  try {
    const child = spawn(node, [main, ...process.argv.slice(2)], { stdio: 'inherit' });
    passOn = (signal) => void child.kill(signal);
    const [code] = await once(child, 'exit');
    return { exitCode: Number(code ?? 1), wasToldToEnd };
  } catch (error) {
    console.error(`Failed to run ${node}: ${String(error)}`);
    return { exitCode: 1, wasToldToEnd };
  } finally {
    for (const signal of SIGNALS) process.off(signal, onSignal);
  }
}
