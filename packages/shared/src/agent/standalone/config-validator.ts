import { getContentType, matchesPath, safeJsonParse, type ContentType } from '../../utils/index.ts';

export interface FormatCheck {
  valid: boolean;
  errors?: string[];
  warnings?: string[];
}

const ZORVA_AGENT_CONFIG_PATTERNS = [
  /\.zorva-agent\/(config|preferences|permissions\/[^/]+|tool-icons\/tool-icons)\.json$/,
  /\.zorva-agent\/workspaces\/[^/]+\/(sources\/[^/]+\/config|statuses\/config|permissions|theme|labels)\.json$/,
];

/**
 * A quick look at the format of any configuration file; at TOML and YAML line by line, without a parser. What the
 * application's own files may hold is checked by `validateConfigWrite`.
 */
export class ConfigValidator {
  getConfigType(path: string): ContentType | null {
    return getContentType(path);
  }

  isZorvaAgentConfig(path: string): boolean {
    return matchesPath(ZORVA_AGENT_CONFIG_PATTERNS, path);
  }

  /** A file of an unknown format is valid. */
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
      if (!position) return { valid: false, errors: [message] };
      const { line, column } = this.getLineColumn(content, Number(position));
      return { valid: false, errors: [`${message} (line ${line}, column ${column})`] };
    }
  }

  /** A value that goes on over several lines is taken for a fault. */
  validateToml(content: string): FormatCheck {
    const warnings = findWarnings(content, (text) => {
      const line = text.trim();
      if (line.startsWith('[')) return /^\[[^\]]+\]+$/.test(line) ? [] : [`Possibly malformed section header: ${line}`];
      return line.startsWith(']') || line.includes('=') ? [] : [`Missing '=' in key-value pair: ${line}`];
    });
    return warnings.length > 0 ? { valid: false, warnings } : { valid: true };
  }

  /** Only gives advice. */
  validateYaml(content: string): FormatCheck {
    const warnings = findWarnings(content, (line, next) => {
      const isEmptyKey = line.trim().endsWith(':') && !line.includes(': ') && /^\S/.test(next);
      return [
        ...(line.startsWith('\t') ? ['Uses tab indentation (YAML prefers spaces)'] : []),
        ...(isEmptyKey ? [`Mapping key '${line.trim()}' has no nested content`] : []),
      ];
    });
    return warnings.length > 0 ? { valid: true, warnings } : { valid: true };
  }

  /** Both count from 1. */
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

/** Blank lines and comments are passed over. */
function findWarnings(content: string, check: (line: string, next: string) => string[]): string[] {
  return content.split(/\r?\n/).flatMap((line, index, lines) => {
    if (/^\s*(#|$)/.test(line)) return [];
    return check(line, lines[index + 1] ?? '').map((warning) => `Line ${index + 1}: ${warning}`);
  });
}

function listUnder(heading: string, entries: string[]): string[] {
  return entries.length > 0 ? [heading, ...entries.map((entry) => `  - ${entry}`)] : [];
}
