/** What a caught error says of itself. */
export function reasonOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}

/** Whether a call to the system has failed with one of these codes, such as "ENOENT". */
export function hasCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof Error && 'code' in error && codes.some((code) => code === error.code);
}
