/*
 * Checks JSON by parsing it and TOML and YAML by line rules, and turns the findings into a report.
 * validateContent picks the check from the content type of the path; the two line-based checks
 * share findWarnings, which numbers the lines and passes in the following one. The FormatCheck
 * that results can go to formatErrors. Nothing is kept between calls.
 */
import { getContentType, matchesPath, safeJsonParse, type ContentType } from '../../utils/index.ts';

/**
 * Warnings do not decide validity: YAML can be valid with warnings, while TOML with warnings is
 * invalid and has no errors list.
 */
export interface FormatCheck {
  valid: boolean;
  errors?: string[];
  warnings?: string[];
}

/**
 * The first pattern covers files of the application folder, the second those of one workspace.
 * `[^/]+` stands for a single folder or file name, so deeper paths such as sessions/s/theme.json
 * do not match.
 */
const ZORVA_AGENT_CONFIG_PATTERNS = [
  /\.zorva-agent\/(config|preferences|permissions\/[^/]+|tool-icons\/tool-icons)\.json$/,
  /\.zorva-agent\/workspaces\/[^/]+\/(sources\/[^/]+\/config|statuses\/config|permissions|theme|labels)\.json$/,
];

/**
 * Quickly checks the format of any configuration file. TOML and YAML are checked line by line, without a parser. The
 * content of the application's own files is checked by `validateConfigWrite`.
 */
export class ConfigValidator {
  getConfigType(path: string): ContentType | null {
    return getContentType(path);
  }

  isZorvaAgentConfig(path: string): boolean {
    return matchesPath(ZORVA_AGENT_CONFIG_PATTERNS, path);
  }

  /** Files of an unknown format count as valid. */
  validateContent(path: string, content: string): FormatCheck {
    const type = getContentType(path);
    if (type === 'json') return this.validateJson(content);
    if (type === 'toml') return this.validateToml(content);
    return type === 'yaml' ? this.validateYaml(content) : { valid: true };
  }

  validateJson(content: string): FormatCheck {
    try {
      safeJsonParse(content);
      return { valid: true };
    } catch (error) {
      const message = (error instanceof Error && error.message) || 'Unknown JSON parse error';
      const position = /at position (\d+)/.exec(message)?.[1];
      // The position is still a string here, so "0" counts as found. Without a position in the
      // message, the message is reported alone.
      if (!position) return { valid: false, errors: [message] };
      const { line, column } = this.getLineColumn(content, Number(position));
      return { valid: false, errors: [`${message} (line ${line}, column ${column})`] };
    }
  }

  /** Reports a value that spans several lines as an error. */
  validateToml(content: string): FormatCheck {
    const warnings = findWarnings(content, (text) => {
      const line = text.trim();
      // The closing `\]+` also accepts the double brackets of "[[bin]]".
      if (line.startsWith('[')) return /^\[[^\]]+\]+$/.test(line) ? [] : [`Possibly malformed section header: ${line}`];
      // A line starting with "]" ends an array that was opened on an earlier line, so it needs no
      // "=".
      return line.startsWith(']') || line.includes('=') ? [] : [`Missing '=' in key-value pair: ${line}`];
    });
    return warnings.length > 0 ? { valid: false, warnings } : { valid: true };
  }

  /** Returns only warnings, so the file always counts as valid. */
  validateYaml(content: string): FormatCheck {
    const warnings = findWarnings(content, (line, next) => {
      // `next` is the line directly below. It is empty for a blank line or at the end of the file,
      // and then the key is not reported.
      const isEmptyKey = line.trim().endsWith(':') && !line.includes(': ') && /^\S/.test(next);
      return [
        ...(line.startsWith('\t') ? ['Uses tab indentation (YAML prefers spaces)'] : []),
        ...(isEmptyKey ? [`Mapping key '${line.trim()}' has no nested content`] : []),
      ];
    });
    return warnings.length > 0 ? { valid: true, warnings } : { valid: true };
  }

  /** Line and column start at 1. */
  getLineColumn(content: string, position: number): { line: number; column: number } {
    const before = content.slice(0, position);
    return { line: before.split('\n').length, column: before.length - before.lastIndexOf('\n') };
  }

  formatErrors({ valid, errors = [], warnings = [] }: FormatCheck, path?: string): string {
    if (valid && warnings.length === 0) return '';
    const heading = path ? [`Validation issues in ${path}:`] : [];
    return [...heading, ...listUnder('Errors:', errors), ...listUnder('Warnings:', warnings)].join('\n');
  }
}

/** Skips blank lines and comments. */
function findWarnings(content: string, check: (line: string, next: string) => string[]): string[] {
  return content.split(/\r?\n/).flatMap((line, index, lines) => {
    // Skipped lines stay in the index, so the reported numbers match the file.
    if (/^\s*(#|$)/.test(line)) return [];
    return check(line, lines[index + 1] ?? '').map((warning) => `Line ${index + 1}: ${warning}`);
  });
}

function listUnder(heading: string, entries: string[]): string[] {
  return entries.length > 0 ? [heading, ...entries.map((entry) => `  - ${entry}`)] : [];
}
