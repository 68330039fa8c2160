// The note that a launcher leaves for the version that it starts, and the exit codes with which that version answers. A
// launcher can be years older than the version, so the note and the codes must never change.

const VARIABLE = 'TOLVAN_LAUNCH';

/** A version on trial adds this to its exit code when it ends early through no fault of its own. */
export const UNTRIED_EXIT = 100;

export interface LaunchNote {
  /** The release that the user has installed, whichever version runs. */
  installedFolder: string;
  updatesFolder: string;
  isOnTrial: boolean;
}

export function leaveLaunchNote(note: LaunchNote): void {
  process.env[VARIABLE] = JSON.stringify(note);
}

/** Reads the note and removes it, so that programs which this one starts do not get it. Null without a launcher. */
export function takeLaunchNote(): LaunchNote | null {
  const text = process.env[VARIABLE];
  delete process.env[VARIABLE];
  return text ? JSON.parse(text) : null;
}
