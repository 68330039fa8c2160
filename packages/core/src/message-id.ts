/**
 * Joins the current milliseconds and six base-36 characters, zero-padded if short.
 */
export function generateMessageId(): string {
  return `msg-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
