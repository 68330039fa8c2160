// Used by pages too: no Node here.

/** Of a file that is attached to a message. */
export const MAX_FILE_SIZE = 20 * 1024 * 1024;
