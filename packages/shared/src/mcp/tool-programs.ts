import { join } from 'node:path';

export type ToolProgram = 'after-crash' | 'bridge-mcp-server' | 'office-reader' | 'session-mcp-server' | 'sse-relay';

let folder: string | undefined;

/** Sets the folder of the built programs. Called once, at the start. */
export function setToolProgramFolder(path: string): void {
  folder = path;
}

/** Returns the command that starts one of our programs. The caller appends the program's options to `args`. */
export function getToolProgram(name: ToolProgram): { command: string; args: string[] } {
  if (!folder) throw new Error(`Nobody has said where ${name} is`);
  return { command: process.execPath, args: [join(folder, `${name}.js`)] };
}
