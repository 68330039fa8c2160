import { isAbsolute, sep } from 'node:path';
import type { ChangedFile } from '@zorva-agent/core';
import type { FileChange, ToolCall } from '../gate/tool-call.ts';

/** The header of a file in a patch. It can be indented, because the runtimes accept that too. */
const HEADER = /^[\s\u0085]*\*\*\*\s*(Add File|Update File|Delete File|Move to)\s*:[\s\u0085]*(.*?)[\s\u0085]*$/is;
const NO_FILE = '/dev/null';
const FRAME = /^\s*\*\*\* (?:Begin Patch|End Patch|End of File)\s*$/;

/** Turns a patch for one or more files into a tool call. Throws if it is not certain which files the patch changes. */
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

/** Returns an absolute path. Keeps "..", because the permission check must resolve links first. */
export function toAbsolute(path: string, cwd: string): string {
  return isAbsolute(path) ? path : `${cwd}${sep}${path.replace(/^\.\//, '')}`;
}

/** Converts a changed file from a patch in the form that Codex reports. */
export function toChangedFile({ path, kind, diff }: FileChange): ChangedFile {
  if (kind.type === 'add') return { kind: 'added', path, diff: diffOfWhole('+', diff) };
  if (kind.type === 'delete') return { kind: 'deleted', path, diff: diffOfWhole('-', diff) };
  if (!kind.move_path) return { kind: 'edited', path, diff };
  const hunks = diff.replace(/\n\nMoved to: .*$/, '');
  return { kind: 'moved', path: kind.move_path, formerPath: path, diff: hunks };
}

/** Reads Copilot's report of a patch, which looks like the output of `git diff` with absolute paths. */
export function readChangedFiles(report: string): ChangedFile[] {
  return report.split(/^diff --git /m).flatMap((section): ChangedFile[] => {
    const [, before, after = '', rest = ''] = /\n--- a(.*)\n\+\+\+ b(.*)\n([^]*)/.exec(section) ?? [];
    if (before === undefined) return [];
    const hunks = rest.replace(/(?<!\n)\n+$/, '');
    // Removes the header, and the mark at the start of each line. The text then ends with a line break, because Copilot
    // reports an additional empty line at the end of a file.
    const text = hunks.replace(/^@@ .*\n/, '').replace(/^./gm, '');
    if (before === NO_FILE) return [{ kind: 'added', path: after, diff: diffOfWhole('+', text) }];
    if (after === NO_FILE) return [{ kind: 'deleted', path: before, diff: diffOfWhole('-', text) }];
    const diff = `${withoutEmptyEnd(hunks)}\n`;
    if (after === before) return [{ kind: 'edited', path: after, diff }];
    return [{ kind: 'moved', path: after, formerPath: before, diff }];
  });
}

/**
 * Removes the empty line that Copilot reports at the end of a file. The last hunk contains it only if fewer than three
 * lines of context follow the last change.
 */
function withoutEmptyEnd(hunks: string): string {
  const lines = hunks.split('\n');
  const includesEnd = lines.at(-1) === ' ' && lines.slice(-3, -1).some((line) => /^[-+]/.test(line));
  if (!includesEnd) return hunks;
  const header = lines.findLastIndex((line) => line.startsWith('@@'));
  const countLess = (line: string) => line.replace(/,(\d+)/g, (_, count: string) => `,${Number(count) - 1}`);
  return lines
    .slice(0, -1)
    .map((line, index) => (index === header ? countLess(line) : line))
    .join('\n');
}

/** Returns a diff in which every line of the file is added or removed. */
function diffOfWhole(mark: '+' | '-', text: string): string {
  if (!text) return '';
  const lines = text.replace(/\n$/, '').split('\n');
  const range = `1,${lines.length}`;
  const header = mark === '+' ? `@@ -0,0 +${range} @@` : `@@ -${range} +0,0 @@`;
  const end = text.endsWith('\n') ? [] : ['\\ No newline at end of file'];
  return [header, ...lines.map((line) => mark + line), ...end, ''].join('\n');
}
