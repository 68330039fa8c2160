/** Checks for a command that the runtime itself obeys. Such a command must be sent without other text. */
export function isRuntimeCommand(text: string): boolean {
  return /^\s*\/compact(?:\s|$)/i.test(text);
}
