// The user starts the launcher, and the launcher starts the newest version of the application. The launcher passes data
// to the version in an environment variable, which is called the launch note. The version answers with its exit code.
// The installed launcher can be years older than the version, so the format of the note and the meaning of the exit
// codes must never change.

const VARIABLE = 'TOLVAN_LAUNCH';

/**
 * A new version adds this to its exit code if it ends early for a reason that is not its own fault. The launcher then
 * tries the version again at the next start.
 */
export const UNTRIED_EXIT = 100;

interface LaunchNote {
  /** The folder of the release that the user has installed. The running version can be a newer one. */
  installedFolder: string;
  updatesFolder: string;
  isOnTrial: boolean;
}

export function leaveLaunchNote(note: LaunchNote): void {
  process.env[VARIABLE] = JSON.stringify(note);
}

/**
 * Returns the launcher's note and removes it from the environment, so that other programs do not inherit it. Returns
 * null if no launcher has started this process.
 */
export function takeLaunchNote(): LaunchNote | null {
  const text = process.env[VARIABLE];
  delete process.env[VARIABLE];
  return text ? JSON.parse(text) : null;
}
