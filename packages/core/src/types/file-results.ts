/**
 * What a call has done with files, in one form for all runtimes. An edit of one file has none, because the call's input
 * holds the texts. Messages of older versions have none either.
 */
export type FileResult =
  /** The call's result is lines of the file that its input names. */
  | { kind: 'lines'; startLine: number }
  /** The file that the call's input names is a picture, and the model has seen it. */
  | { kind: 'picture' }
  | { kind: 'changes'; files: ChangedFile[] };

export interface ChangedFile {
  kind: 'added' | 'edited' | 'deleted' | 'moved';
  path: string;
  /** Where a moved file was before. */
  formerPath?: string;
  /** The hunks of a unified diff. A file without lines has none. */
  diff: string;
}
