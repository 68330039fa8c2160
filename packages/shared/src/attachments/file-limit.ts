// The pages import this module too, so it must not use Node functions.

/** The maximum size of a file that is attached to a message. */
export const MAX_FILE_SIZE = 20 * 1024 * 1024;
