/** A command that the runtime itself obeys. It must stand alone. */
export function isRuntimeCommand(text: string): boolean {
  return /^\s*\/compact(?:\s|$)/i.test(text);
}
