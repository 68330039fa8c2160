// For tests: the `main.js` of a tiny release. It prints its version. If it is started with the argument `update`, it
// installs the newest update and quits.
/* oxlint-disable no-console */
import { application } from '../application.ts';
import { Updater } from './updater.ts';
import { Versions } from './versions.ts';

const updater = new Updater({
  release: application.release,
  versions: new Versions(application.updatesFolder),
  onChange({ downloadState, error }) {
    console.log(`state ${downloadState} ${error ?? ''}`);
    if (downloadState === 'downloading') return;
    updater.switchToReadyUpdate();
    process.exit(0);
  },
  onProgress() {},
  quit() {},
});
updater.confirmStart();
console.log(
  `running ${application.release?.version} ${JSON.stringify([...application.command, ...process.argv.slice(2)])}`,
);
if (process.argv.includes('update')) await updater.checkForUpdatesOnLaunch();
