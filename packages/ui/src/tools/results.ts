import { isRecord, readNumberedLines } from '@zorva-agent/core/utils';
import { fieldsIn, listIn, looksLikeJson, numberIn, parseJson, textIn } from '../lib/json.ts';

// Runtimes report results as JSON or as plain text. A text that these functions cannot parse stays as it is.

export interface ReadResult {
  content: string;
  startLine?: number;
  numLines?: number;
  totalLines?: number;
}

interface SearchResult {
  command: string;
  output: string;
  description: string;
}

const INTERRUPTED_EXIT_CODE = 130;

export function parseReadResult(text: string): ReadResult {
  const { file } = fieldsIn(parseJson(text));
  if (isRecord(file)) {
    return {
      content: textIn(file.content) ?? '',
      startLine: numberIn(file.startLine),
      numLines: numberIn(file.numLines),
      totalLines: numberIn(file.totalLines),
    };
  }
  return readNumberedLines(text) ?? { content: text };
}

/**
 * Returns the output and the exit code of a command. In a plain text, only an exit code at the very start counts, as in
 * "Exit code 1". Further down, the words may belong to the output of the command.
 */
export function parseBashResult(text: string, hasFailed: boolean): { output: string; exitCode?: number } {
  const { stdout, stderr, interrupted, exitCode } = fieldsIn(parseJson(text));
  if (typeof stdout === 'string' || typeof stderr === 'string') {
    const output = (textIn(stdout) ?? '') + (textIn(stderr) ? `\n${textIn(stderr)}` : '');
    return { output, exitCode: interrupted ? INTERRUPTED_EXIT_CODE : numberIn(exitCode) };
  }
  const code = hasFailed ? /^Exit code:? (\d+)/.exec(text)?.[1] : undefined;
  return { output: text, exitCode: code === undefined ? undefined : Number(code) };
}

export function parseGrepResult(text: string, pattern: string, path: string, outputMode: string): SearchResult {
  const command = `grep "${pattern}" ${path} --${outputMode}`;
  const found = (output: string, note = '') => ({ command, output, description: `Search for "${pattern}"${note}` });
  const result = fieldsIn(parseJson(text));
  if ('content' in result) {
    const files = numberIn(result.numFiles);
    return found(
      textIn(result.content) ?? '',
      files === undefined ? '' : ` (${files} files, ${numberIn(result.numLines) ?? 0} lines)`,
    );
  }
  const names = textsIn(result.filenames);
  return names ? found(names.join('\n'), ` (${names.length} files)`) : found(text);
}

export function parseGlobResult(text: string, pattern: string, path: string): SearchResult {
  const command = `glob "${pattern}" in ${path}`;
  const found = (output: string, note = '') => ({
    command,
    output,
    description: `Find files matching "${pattern}"${note}`,
  });
  const result = parseJson(text);
  const { filenames, numFiles, truncated } = fieldsIn(result);
  const names = textsIn(filenames);
  if (names)
    return found(names.join('\n'), ` (${numberIn(numFiles) || names.length} files${truncated ? ' (truncated)' : ''})`);
  const matches = textsIn(result);
  return matches ? found(matches.join('\n'), ` (${matches.length} matches)`) : found(text);
}

export function detectLanguage(text: string): string {
  return looksLikeJson(text) ? 'json' : (/^```(\w+)/.exec(text)?.[1] ?? 'markdown');
}

export function formatWebSearchLinks(text: string): string {
  return text.replace(/Links: (\[[\s\S]*?\])(?=\n|$)/g, (_, list: string) => {
    const lines = listIn(parseJson(list))?.map(linkLine);
    return lines?.every(Boolean) ? ['**Links:**', ...lines].join('\n') : `Links:\n\`\`\`json\n${list}\n\`\`\``;
  });
}

function linkLine(entry: unknown): string | undefined {
  const { url, title } = fieldsIn(entry);
  if (typeof url !== 'string' || !URL.canParse(url)) return undefined;
  const name = [new URL(url).hostname.replace(/^www\./, ''), textIn(title)].filter(Boolean).join(' - ');
  // A page chooses its own title. Without the escaping, the title could end the link and begin another.
  return `- [${name.replace(/[[\]\\]/g, '\\$&')}](${url})`;
}

function textsIn(value: unknown): string[] | undefined {
  return listIn(value)?.filter((item) => typeof item === 'string');
}
