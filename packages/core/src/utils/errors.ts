/** What a caught error says of itself. */
export function reasonOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}
