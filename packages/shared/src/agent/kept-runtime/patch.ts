import { isAbsolute, sep } from 'node:path';
import type { ChangedFile } from '@zorva-agent/core';
import type { FileChange, ToolCall } from '../gate/tool-call.ts';

/** The runtimes also obey a header that is indented. */
const HEADER = /^[\s\u0085]*\*\*\*\s*(Add File|Update File|Delete File|Move to)\s*:[\s\u0085]*(.*?)[\s\u0085]*$/is;
const NO_FILE = '/dev/null';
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

/** Takes a file of a patch as Codex reports it. */
export function toChangedFile({ path, kind, diff }: FileChange): ChangedFile {
  if (kind.type === 'add') return { kind: 'added', path, diff: diffOfWhole('+', diff) };
  if (kind.type === 'delete') return { kind: 'deleted', path, diff: diffOfWhole('-', diff) };
  if (!kind.move_path) return { kind: 'edited', path, diff };
  const hunks = diff.replace(/\n\nMoved to: .*$/, '');
  return { kind: 'moved', path: kind.move_path, formerPath: path, diff: hunks };
}

/** Takes Copilot's report of a patch, which looks like the output of `git diff` with absolute paths. */
export function readChangedFiles(report: string): ChangedFile[] {
  return report.split(/^diff --git /m).flatMap((section): ChangedFile[] => {
    const [, before, after = '', rest = ''] = /\n--- a(.*)\n\+\+\+ b(.*)\n([^]*)/.exec(section) ?? [];
    if (before === undefined) return [];
    const hunks = rest.replace(/(?<!\n)\n+$/, '');
    // Copilot reports an empty line behind the last line break.
    const text = hunks.replace(/^@@ .*\n/, '').replace(/^./gm, '');
    if (before === NO_FILE) return [{ kind: 'added', path: after, diff: diffOfWhole('+', text) }];
    if (after === NO_FILE) return [{ kind: 'deleted', path: before, diff: diffOfWhole('-', text) }];
    const diff = `${withoutEmptyEnd(hunks)}\n`;
    if (after === before) return [{ kind: 'edited', path: after, diff }];
    return [{ kind: 'moved', path: after, formerPath: before, diff }];
  });
}

/** Fewer than three lines of context show that the last hunk includes the empty line behind the last line break. */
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

/** All lines of a file as added or removed ones. */
function diffOfWhole(mark: '+' | '-', text: string): string {
  if (!text) return '';
  const lines = text.replace(/\n$/, '').split('\n');
  const range = `1,${lines.length}`;
  const header = mark === '+' ? `@@ -0,0 +${range} @@` : `@@ -${range} +0,0 @@`;
  const end = text.endsWith('\n') ? [] : ['\\ No newline at end of file'];
  return [header, ...lines.map((line) => mark + line), ...end, ''].join('\n');
}
