/**
 * What a tool call did with files, in the same form for all runtimes. An edit of a single file has no `FileResult`,
 * because the call's input already contains the old and the new text. Calls in messages from older versions have none
 * either.
 */
export type FileResult =
  /** The call read lines of a file. Its result contains the text, and `startLine` is the number of the first line. */
  | { kind: 'lines'; startLine: number }
  /** The call read a picture, and the model has seen the picture. */
  | { kind: 'picture' }
  | { kind: 'changes'; files: ChangedFile[] };

export interface ChangedFile {
  kind: 'added' | 'edited' | 'deleted' | 'moved';
  path: string;
  /** The old path of a moved file. */
  formerPath?: string;
  /**
   * The changed lines, as the hunks of a unified diff. Empty if no line changed, for example if an empty file was
   * added.
   */
  diff: string;
}
