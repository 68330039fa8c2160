/*
 * Tells from a file's name or MIME type how to preview, highlight, label and mark it, without
 * reading the file. Two tables, spread out once by `byEachKey` when the module loads, hold the
 * facts, and the exported functions are lookups in them. There are two ways to the extension
 * table: `getFileExtension` needs a dot after the first character of the name, while `kindOf` also
 * accepts a bare name. So "Dockerfile" has a language but no preview type.
 */
import type { AttachmentType } from '@zorva-agent/core';

export type FilePreviewType = 'image' | 'markdown' | 'json' | 'code' | 'text' | 'pdf';

/**
 * `type` is null exactly when `canPreview` is false.
 */
export interface FileClassification {
  type: FilePreviewType | null;
  canPreview: boolean;
}

/**
 * Every field is optional, and a missing one means that the matching question gets its fallback
 * answer, such as 'text' for the language.
 */
interface FileKind {
  preview?: FilePreviewType;
  /** The highlighter's name for the language. */
  language?: string;
  label?: string;
  icon?: 'code' | 'image';
}

/**
 * Must stand above `FILE_KINDS`, which calls it while the module loads. `byEachKey` can stand at
 * the end, because function declarations are hoisted.
 */
const code = (language: string, label?: string): FileKind => ({ preview: 'code', icon: 'code', language, label });

/** Everything that the application knows about a file from its extension. */
const FILE_KINDS = byEachKey<FileKind>({
  'png jpg jpeg gif webp svg bmp ico avif': { preview: 'image', icon: 'image' },
  // Browsers cannot show these image formats, so they have no preview.
  'tiff tif heic heif': { icon: 'image' },
  ts: code('typescript', 'TypeScript'),
  tsx: code('typescript', 'React TSX'),
  js: code('javascript', 'JavaScript'),
  jsx: code('javascript', 'React JSX'),
  'mjs cjs': code('javascript'),
  py: code('python', 'Python'),
  rb: code('ruby', 'Ruby'),
  go: code('go', 'Go'),
  rs: code('rust', 'Rust'),
  swift: code('swift', 'Swift'),
  kt: code('kotlin', 'Kotlin'),
  java: code('java', 'Java'),
  c: code('c', 'C'),
  h: code('c', 'Header'),
  cpp: code('cpp', 'C++'),
  hpp: code('cpp'),
  cs: code('csharp', 'C#'),
  css: code('css'),
  scss: code('scss'),
  less: code('less'),
  html: code('html'),
  vue: code('vue'),
  svelte: code('svelte'),
  'yaml yml': code('yaml', 'YAML'),
  toml: code('toml', 'TOML'),
  xml: code('xml', 'XML'),
  sh: code('bash', 'Shell'),
  bash: code('bash', 'Bash'),
  zsh: code('bash', 'Zsh'),
  fish: code('bash'),
  sql: code('sql'),
  graphql: code('graphql'),
  proto: code('proto'),
  php: { preview: 'code', language: 'php', label: 'PHP' },
  htm: { preview: 'code', language: 'html' },
  gql: { preview: 'code', language: 'graphql' },
  ini: { preview: 'code', language: 'ini', label: 'Config' },
  dockerfile: { preview: 'code', language: 'dockerfile' },
  makefile: { preview: 'code', language: 'makefile' },
  md: { preview: 'markdown', icon: 'code', language: 'markdown', label: 'Markdown' },
  mdx: { preview: 'markdown', icon: 'code', language: 'markdown' },
  markdown: { preview: 'markdown', language: 'markdown' },
  json: { preview: 'json', icon: 'code', language: 'json', label: 'JSON' },
  txt: { preview: 'text', label: 'Text' },
  csv: { preview: 'text', label: 'CSV' },
  env: { preview: 'text', label: 'Env' },
  'log tsv jsonl cfg conf': { preview: 'text' },
  pdf: { preview: 'pdf', label: 'PDF' },
  rtf: { label: 'RTF' },
  'doc docx': { label: 'Word' },
  'xls xlsx': { label: 'Excel' },
  'ppt pptx': { label: 'PowerPoint' },
  zip: { label: 'ZIP' },
  rar: { label: 'RAR' },
  '7z': { label: '7-Zip' },
});

const OFFICE = 'application/vnd.openxmlformats-officedocument';

/**
 * The types are compared exactly as written. One with a parameter, such as "text/plain;
 * charset=utf-8", finds no entry here, and the label then comes from the file name.
 */
const MIME_TYPE_LABELS = byEachKey({
  'application/pdf': 'PDF',
  [`application/msword ${OFFICE}.wordprocessingml.document`]: 'Word',
  [`application/vnd.ms-excel ${OFFICE}.spreadsheetml.sheet`]: 'Excel',
  [`application/vnd.ms-powerpoint ${OFFICE}.presentationml.presentation`]: 'PowerPoint',
  'application/rtf': 'RTF',
  'text/plain': 'Text',
  'text/markdown': 'Markdown',
  'text/html': 'HTML',
  'text/css': 'CSS',
  'text/csv': 'CSV',
  'text/xml application/xml': 'XML',
  'application/json': 'JSON',
  'application/x-yaml text/yaml': 'YAML',
  'text/javascript application/javascript': 'JavaScript',
  'text/typescript application/typescript': 'TypeScript',
  'text/x-python': 'Python',
  'text/x-java': 'Java',
  'text/x-c': 'C',
  'text/x-c++': 'C++',
  'text/x-csharp': 'C#',
  'text/x-go': 'Go',
  'text/x-rust': 'Rust',
  'text/x-swift': 'Swift',
  'text/x-kotlin': 'Kotlin',
  'text/x-ruby': 'Ruby',
  'text/x-php': 'PHP',
  'application/x-sh text/x-shellscript': 'Shell',
  'image/png': 'PNG',
  'image/jpeg': 'JPEG',
  'image/gif': 'GIF',
  'image/webp': 'WebP',
  'image/svg+xml': 'SVG',
  'image/bmp': 'BMP',
  'image/tiff': 'TIFF',
  'image/heic': 'HEIC',
  'image/heif': 'HEIF',
  'application/zip': 'ZIP',
  'application/x-rar-compressed': 'RAR',
  'application/x-7z-compressed': '7-Zip',
  'application/gzip': 'GZIP',
  'application/x-tar': 'TAR',
  'audio/mpeg': 'MP3',
  'audio/wav': 'WAV',
  'video/mp4': 'MP4',
  'video/quicktime': 'MOV',
});

/**
 * The last resort before the general label 'File', for files that neither the MIME type nor the
 * extension can name.
 */
const TYPE_LABELS: Partial<Record<AttachmentType, string>> = {
  pdf: 'PDF',
  office: 'Document',
  text: 'Text',
  image: 'Image',
};

/** The extensions of files with a preview, as alternatives in a regular expression. */
export const PREVIEWABLE_EXTENSION_PATTERN = [...FILE_KINDS]
  .flatMap(([ending, { preview }]) => (preview ? [ending] : []))
  .join('|');

export function fileName(path: string): string {
  // Takes whichever separator comes last, so paths in both Unix and Windows style work. Without a
  // separator both searches give -1, and the slice starts at 0 and keeps the whole name.
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/** The extension in lower case. A name such as ".env" has none. */
export function getFileExtension(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dot = name.lastIndexOf('.');
  // The test excludes both -1, for no dot, and 0, for a name that starts with its only dot.
  // "a.tar.gz" gives "gz".
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
}

export function classifyFile(path: string): FileClassification {
  const type = FILE_KINDS.get(getFileExtension(path))?.preview ?? null;
  return { type, canPreview: type !== null };
}

/**
 * Wider than `classifyFile`: "scan.tiff" is known although it has no preview.
 */
export function isKnownFile(path: string): boolean {
  return FILE_KINDS.has(getFileExtension(path));
}

export function languageFromFilePath(path: string): string {
  return kindOf(path).language ?? 'text';
}

export function isCodeFile(name: string): boolean {
  return kindOf(name).icon === 'code';
}

export function isImageFile(name: string): boolean {
  return kindOf(name).icon === 'image';
}

/**
 * The folder must be called exactly "plans", at the start or after a slash, and may be any number
 * of levels above the file. "plans/a.md" and "x/plans/y/b.md" match, but "myplans/a.md" does not.
 */
export function isPlanFilePath(path: string): boolean {
  return /(^|\/)plans\//.test(path) && path.endsWith('.md');
}

export function isCodeMimeType(mimeType: string): boolean {
  // The anchors demand the whole type, and `x-.*` admits every "text/x-" type, such as
  // "text/x-python". "text/plain" and "text/markdown" do not count as code.
  return /^(application\/(javascript|typescript|json|xml)|text\/(javascript|typescript|css|html|xml|yaml|x-.*))$/.test(
    mimeType,
  );
}

export function getFileTypeLabel(type: AttachmentType, mimeType: string, name = ''): string {
  // Goes from the most specific source to the least. An "a.avif" of type "image/avif" is in no
  // MIME row and its kind has no label, so the attachment type gives 'Image'.
  return MIME_TYPE_LABELS.get(mimeType) ?? kindOf(name).label ?? TYPE_LABELS[type] ?? 'File';
}

/** Finds the kind by the extension. A name without a dot, such as "Dockerfile", counts as an extension. */
function kindOf(name: string): FileKind {
  // If there is no dot, -1 + 1 makes the slice start at 0. The empty object lets callers read any
  // field of an unknown kind.
  return FILE_KINDS.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? {};
}

/**
 * Turns a row such as 'mjs cjs' into two entries that share the same value object, so a change to
 * one would show in the other. If a key appears in two rows, the later row wins. A `Map` also has
 * no inherited properties, so an extension such as "constructor" finds nothing.
 */
function byEachKey<Value>(rows: Record<string, Value>): Map<string, Value> {
  return new Map(Object.entries(rows).flatMap(([keys, value]) => keys.split(' ').map((key) => [key, value] as const)));
}
