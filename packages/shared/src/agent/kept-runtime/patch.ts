import { isAbsolute, sep } from 'node:path';
import type { FileChange, ToolCall } from '../gate/tool-call.ts';

/** The runtimes also obey a header that is indented. */
const HEADER = /^[\s\u0085]*\*\*\*\s*(Add File|Update File|Delete File|Move to)\s*:[\s\u0085]*(.*?)[\s\u0085]*$/is;
const FRAME = /^\s*\*\*\* (?:Begin Patch|End Patch|End of File)\s*$/;

/** A patch is one text for many files. Fails for one of which it is not certain which files it changes. */
export function toPatchCall(patch: unknown, cwd: string): ToolCall {
  if (typeof patch !== 'string' || /\r(?!\n)/.test(patch)) throw new Error('A patch is text, in whole lines.');
  const changes: FileChange[] = [];
  for (const line of patch.split(/\r?\n/)) {
    const [, header, written = ''] = HEADER.exec(line) ?? [];
    const action = header?.toLowerCase().split(' ')[0];
    const last = changes.at(-1);
    if (action === 'add' || action === 'update' || action === 'delete') {
      changes.push({ path: toAbsolute(written, cwd), kind: { type: action }, diff: '' });
    } else if (action && last?.kind.type === 'update' && !last.kind.move_path) {
      last.kind.move_path = toAbsolute(written, cwd);
    } else if (action) {
      throw new Error('"Move to" belongs behind "Update File", once.');
    } else if (last?.kind.type === 'add') {
      if (line.startsWith('+')) last.diff += `${line.slice(1)}\n`;
    } else if (last && !FRAME.test(line)) {
      last.diff += `${line}\n`;
    }
  }
  if (changes.length === 0) throw new Error('The patch names no file.');
  return { name: 'Edit', input: { changes } };
}

/** A ".." stays: behind a link, it is for the gate to say where it leads. */
export function toAbsolute(path: string, cwd: string): string {
  return isAbsolute(path) ? path : `${cwd}${sep}${path.replace(/^\.\//, '')}`;
}
