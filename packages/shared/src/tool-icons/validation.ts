/*
 * Validates the list of tool icons. validateToolIconsContent checks a text alone: first its form
 * by the schema, then conflicts between its entries. validateToolIcons reads the installed list,
 * runs the same checks and adds a search for missing icon files, which parses the text again by a
 * more lenient schema so that it works on a faulty list too.
 */
import { existsSync } from 'node:fs';
import { extname, join } from 'node:path';
import * as z from 'zod';
import { isEntryName, safeJsonParse } from '../utils/index.ts';
import {
  issuesOf,
  joinResults,
  toResult,
  validateFile,
  validateJson,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import { getToolIconsDir } from './folder.ts';

/**
 * The name under which issues are reported, relative to the configuration folder. The path that is
 * read comes from getToolIconsDir.
 */
const FILE = 'tool-icons/tool-icons.json';
const { error, warning } = issuesOf(FILE);

const ToolIconEntrySchema = z.object({
  id: z
    .string()
    .min(1, 'Tool ID is required')
    .regex(/^[a-z0-9-]+$/, 'ID must be lowercase alphanumeric with hyphens (e.g., "my-tool")'),
  displayName: z.string().min(1, 'Display name is required'),
  icon: z.string().min(1, 'Icon filename is required'),
  commands: z.array(z.string().min(1)).min(1, 'At least one command is required'),
});

const ToolIconsConfigSchema = z.object({
  version: z.int().min(1, 'Version must be a positive integer'),
  tools: z.array(ToolIconEntrySchema),
});

type ToolIconEntry = z.infer<typeof ToolIconEntrySchema>;

export function validateToolIconsContent(text: string): ValidationResult {
  return validateJson(text, FILE, ToolIconsConfigSchema, ({ tools }) => [
    ...findRepeatedIds(tools),
    ...findSharedCommands(tools),
    ...findUnknownFormats(tools),
  ]);
}

/** Checks the list of tool icons, and whether the icon files in it exist. */
export function validateToolIcons(): ValidationResult {
  // The two results are joined, so errors in the list do not hide missing files. If there is no
  // list, the warning is the result.
  return validateFile(
    join(getToolIconsDir(), 'tool-icons.json'),
    FILE,
    warning('', 'Tool icons config does not exist (using defaults)'),
    (text) => joinResults([validateToolIconsContent(text), toResult(findMissingIcons(text))]),
  );
}

function findRepeatedIds(tools: ToolIconEntry[]): ValidationIssue[] {
  // The first tool with an ID is kept out of the result, and each later one gets an error.
  return tools
    .filter(({ id }, index) => tools.findIndex((tool) => tool.id === id) < index)
    .map(({ id }) => error(`tools[id=${id}]`, `Duplicate tool ID '${id}'`, 'Each tool must have a unique ID'));
}

function findSharedCommands(tools: ToolIconEntry[]): ValidationIssue[] {
  // Puts the commands of all tools into one list, so that a repetition within a tool is found like
  // one between tools. If git has the command git and hub has hub twice, the third use has index 2
  // but is first found at 1, which gives one warning for hub.
  const uses = tools.flatMap(({ id, commands }) => commands.map((command) => ({ id, command })));
  return uses.flatMap(({ id, command }, index) => {
    const first = uses.findIndex((use) => use.command === command);
    if (first === index) return [];
    return warning(
      `tools[id=${id}].commands`,
      `Command '${command}' is also mapped by tool '${uses[first]?.id}'`,
      'Commands should be unique across tools for unambiguous icon resolution',
    );
  });
}

function findUnknownFormats(tools: ToolIconEntry[]): ValidationIssue[] {
  return tools.flatMap(({ id, icon }) => {
    const extension = extname(icon).toLowerCase();
    if (['.png', '.ico', '.svg', '.jpg', '.jpeg'].includes(extension)) return [];
    return warning(
      `tools[id=${id}].icon`,
      `Icon '${icon}' has unrecognized extension '${extension}'`,
      'Supported formats: .png, .ico, .svg, .jpg',
    );
  });
}

/**
 * Replaces whatever is unusable by empty texts, so one bad entry does not stop the check of the
 * others. Parsing still fails if there is no tools array.
 */
const namedIconsSchema = z.object({
  tools: z.array(z.object({ id: z.string().catch(''), icon: z.string().catch('') }).catch({ id: '', icon: '' })),
});

/**
 * Returns an issue for each icon file that does not exist. Also works if the list has other errors, so that all
 * problems are reported together.
 */
function findMissingIcons(text: string): ValidationIssue[] {
  let table: z.infer<typeof namedIconsSchema>;
  try {
    table = namedIconsSchema.parse(safeJsonParse(text));
  } catch {
    // `validateToolIconsContent` reports this error.
    return [];
  }
  const folder = getToolIconsDir();
  // An empty icon is skipped, as it names no file. A name that leads out of the folder is reported
  // even if such a file exists. Each issue is filed under the icon's own path instead of the
  // list's.
  return table.tools
    .filter(({ icon }) => icon && !(isEntryName(icon) && existsSync(join(folder, icon))))
    .map(({ id, icon }) =>
      issuesOf(`tool-icons/${icon}`).warning(
        `tools[id=${id}].icon`,
        `Icon file '${icon}' not found in tool-icons directory`,
        `Place '${icon}' in ${folder}/`,
      ),
    );
}
