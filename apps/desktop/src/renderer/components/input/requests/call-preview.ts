/*
 * Turns a permission request into blocks of text that the user can read before answering. The tool
 * name and the type of the request choose a format, and the input is then checked against schemas
 * instead of being trusted to have the expected shape. Input that fits no schema falls back to
 * JSON. Fields that a format does not use itself go through the same JSON step, which is why the
 * schemas for edits and writes are loose and keep unknown fields.
 */
import * as z from 'zod';
import type { BasePermissionRequest } from '../../../../shared/types.ts';

/** A part of the text that shows what a call will do. */
export interface PreviewBlock {
  kind: 'subject' | 'note' | 'text' | 'removed' | 'added';
  text: string;
}

const change = z.looseObject({ old_string: z.string(), new_string: z.string() });
const write = z.looseObject({ content: z.string() });
const preferences = z.looseObject({ notes: z.string().min(1) });
const patchedFile = z.object({
  path: z.string(),
  kind: z.object({ type: z.string(), move_path: z.string().nullish() }),
  diff: z.string(),
});
/**
 * Strict, so that an input with further fields beside `changes` does not count as a patch and is
 * shown by another format or as JSON.
 */
const patch = z.strictObject({ changes: z.array(patchedFile) });
const PATH_FIELDS = ['file_path', 'notebook_path', 'path'];

/** Returns everything that the user would permit. Arguments without a format of their own are shown as JSON. */
export function previewCall({ toolName, type, command, links = [], input }: BasePermissionRequest): PreviewBlock[] {
  // Empty or missing notes fail the schema, and the request then takes the ordinary path below.
  const remembered = toolName === 'mcp__preferences__update_user_preferences' && preferences.safeParse(input).data;
  if (remembered) return previewNotes(remembered);
  const subject: PreviewBlock[] = command ? [{ kind: 'subject', text: command }] : [];
  // Each link is a block of its own kind, so text inside the command cannot pass for a note.
  if (type === 'bash') return [...subject, ...links.map((text): PreviewBlock => ({ kind: 'note', text }))];
  if (input === undefined) return subject;
  // Without a type, the arguments alone are shown, and `command` is left out.
  if (type === undefined) return asJson(input);
  return [...subject, ...(type === 'file_write' ? previewWrite(input) : asJson(input))];
}

function previewNotes({ notes, ...others }: z.infer<typeof preferences>): PreviewBlock[] {
  return [
    { kind: 'subject', text: '今後の会話で使われるメモです。以前のメモは置き換えられます。' },
    { kind: 'added', text: notes },
    ...(Object.keys(others).length > 0 ? asJson(others) : []),
  ];
}

function previewWrite(input: unknown): PreviewBlock[] {
  const patched = patch.safeParse(input).data;
  if (patched) return patched.changes.flatMap(previewPatchedFile);
  // The edit is tried before the write. If an input has `content` as well as both strings,
  // `content` stays in `rest` and appears as JSON.
  const edited = change.safeParse(input).data;
  if (edited) {
    const { old_string, new_string, ...rest } = edited;
    return [{ kind: 'removed', text: old_string }, { kind: 'added', text: new_string }, ...otherArguments(rest)];
  }
  const written = write.safeParse(input).data;
  if (!written) return asJson(input);
  const { content, ...rest } = written;
  return [{ kind: 'added', text: content }, ...otherArguments(rest)];
}

/** For an added file, `diff` is the whole text of the file. */
function previewPatchedFile({ path, kind, diff }: z.infer<typeof patchedFile>): PreviewBlock[] {
  const blocks: PreviewBlock[] = [
    { kind: 'subject', text: `${kind.type}: ${path}${kind.move_path ? ` → ${kind.move_path}` : ''}` },
  ];
  // Removes one final line break, which would otherwise produce an empty last line when the text
  // is split.
  const text = diff.replace(/\n$/, '');
  if (!text) return blocks;
  // Only an update has a diff with signs. The text of any other type is one block, shown as
  // removed unless the type is "add".
  if (kind.type !== 'update') return [...blocks, { kind: kind.type === 'add' ? 'added' : 'removed', text }];
  const lines = text.split('\n').map((line): PreviewBlock => {
    // The sign is cut off because the kind already expresses it: "+a" becomes an added "a".
    // Context lines keep their leading space.
    if (line.startsWith('+')) return { kind: 'added', text: line.slice(1) };
    return line.startsWith('-') ? { kind: 'removed', text: line.slice(1) } : { kind: 'text', text: line };
  });
  return [...blocks, ...lines];
}

function otherArguments(fields: Record<string, unknown>): PreviewBlock[] {
  // Paths and switches that are off are left out. `replace_all: true` is therefore shown, but
  // `replace_all: false` is not.
  const others = Object.entries(fields).filter(([name, value]) => !PATH_FIELDS.includes(name) && value !== false);
  return others.length > 0 ? asJson(Object.fromEntries(others)) : [];
}

function asJson(value: unknown): PreviewBlock[] {
  return [{ kind: 'text', text: JSON.stringify(value, null, 2) }];
}
