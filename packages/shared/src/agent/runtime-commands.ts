/** Checks for a command to the runtime itself, such as "/compact". It must be sent without other text. */
export function isRuntimeCommand(text: string): boolean {
  return /^\s*\/compact(?:\s|$)/i.test(text);
}
