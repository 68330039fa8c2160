import { type FileDiffMetadata, parseDiffFromFile, parsePatchFiles } from '@pierre/diffs';
import { languageFromFilePath } from '../lib/file-kinds.ts';
import { linesOf, MAX_EDIT_LENGTH } from './diff-counts.ts';

export type FileDiff = FileDiffMetadata;

/** Longer diffs are not highlighted, because every coloured word becomes an element. */
const MAX_HIGHLIGHTED_LENGTH = 20_000;

/**
 * Matches the lines of a patch that do not come from a file, such as "@@ -1,3 +1,4 @@". Lines such as "--- a" and "+++ b"
 * are changes, unless "@@" follows them.
 */
const HEADERS =
  /^(--- .*\n\+\+\+ .*(?=\n@@ -\d)|(@@ -\d|diff |index |\\ |(new|old|deleted) (file )?mode |similarity index |rename (from|to) ).*)(\n|$)/gm;

/**
 * Options for the library that compares the texts. `parseDiffFromFile` passes both options on to this library, although
 * its types declare only the first one.
 */
const COMPARISON = { preferredDiffLib: 'jsdiff', maxEditLength: MAX_EDIT_LENGTH } as const;

export function diffTexts(original: string, modified: string, name: string, language?: string): FileDiff | undefined {
  try {
    const diff = parseDiffFromFile({ name, contents: original }, { name, contents: modified }, COMPARISON);
    return withLanguage(diff, language);
  } catch {
    // The texts are too different to compare, so the new text replaces the old one as a whole.
    const marked = (text: string, mark: string) => linesOf(text).map((line) => mark + line.replace(/\n$/, ''));
    return parseUnifiedDiffFile(
      toUnifiedPatch([...marked(original, '-'), ...marked(modified, '+')].join('\n'), name),
      name,
    );
  }
}

/**
 * Adds the missing headers, such as "@@ -1,3 +1,4 @@", to a diff that consists only of lines such as "+added" and
 * "-removed". A diff with headers stays as it is.
 */
export function toUnifiedPatch(body: string, name = 'file'): string {
  if (/^@@\s/m.test(body)) return body;
  const lines = body.split('\n');
  const countWithout = (mark: string) => lines.filter((line) => !line.startsWith(mark)).length;
  return [
    `--- a/${name}`,
    `+++ b/${name}`,
    `@@ -1,${countWithout('+')} +1,${countWithout('-')} @@`,
    ...lines.map((line) => line || ' '),
  ].join('\n');
}

/**
 * Returns the files of a patch. Returns none if the patch has a line in the wrong format, because the parser would
 * leave out that line.
 */
export function parseWholePatch(text: string, name = 'file'): FileDiff[] {
  const body = text.replace(/(?<!\n)\n+$/, '').replace(/^$/gm, ' ');
  const patch = /^(---|diff )/.test(body) ? body : `--- a/${name}\n+++ b/${name}\n${body}`;
  try {
    const files = parsePatchFiles(`${patch}\n`, { throwOnError: true }).flatMap((parsed) => parsed.files);
    const shown = files
      .flatMap(({ hunks }) => hunks)
      .reduce((sum, hunk) => sum + hunk.additionCount + hunk.deletionLines, 0);
    return shown > 0 && shown === linesOf(patch.replace(HEADERS, '')).length
      ? files.map((file) => withLanguage(file))
      : [];
  } catch (error) {
    console.warn('[UnifiedDiffViewer] Failed to parse unified diff:', error);
    return [];
  }
}

export function parseUnifiedDiffFile(text: string, filePath = 'file'): FileDiff | undefined {
  return text.trim() ? parseWholePatch(text, filePath)[0] : undefined;
}

export function toPatchText({ hunks, deletionLines, additionLines }: FileDiff): string {
  const marked = (mark: string, lines: string[], from: number, count: number) =>
    lines.slice(from, from + count).map((line) => mark + line.replace(/\r?\n$/, ''));
  const written = hunks.flatMap(({ hunkSpecs = '@@', hunkContent }) => [
    hunkSpecs.trimEnd(),
    ...hunkContent.flatMap((part) =>
      part.type === 'context'
        ? marked(' ', additionLines, part.additionLineIndex, part.lines)
        : [
            ...marked('-', deletionLines, part.deletionLineIndex, part.deletions),
            ...marked('+', additionLines, part.additionLineIndex, part.additions),
          ],
    ),
  ]);
  return written.join('\n');
}

function withLanguage(diff: FileDiff, language = languageFromFilePath(diff.name)): FileDiff {
  const length = diff.additionCharacterCount + diff.deletionCharacterCount;
  return { ...diff, lang: length > MAX_HIGHLIGHTED_LENGTH ? 'text' : language };
}
