// What a launcher and the version that it starts agree on. The two may be years apart: this never changes.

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

/** Null without a launcher. The note is not for the programs that this one starts. */
export function takeLaunchNote(): LaunchNote | null {
  const text = process.env[VARIABLE];
  delete process.env[VARIABLE];
  return text ? JSON.parse(text) : null;
}
