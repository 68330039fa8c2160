import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { extractLabelId } from '../labels/index.ts';
import { isValidLabelId } from '../labels/storage.ts';
import { parseCron } from '../scheduler/index.ts';
import {
  issuesOf,
  joinResults,
  toResult,
  validateFile,
  validateValue,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import {
  DEPRECATED_EVENT_ALIASES,
  HooksConfigSchema,
  normalizeHooks,
  type HookMatcher,
  type HooksFile,
} from './hooks-file.ts';

const FILE = 'hooks.json';
const { error, warning } = issuesOf(FILE);

const MAX_REGEX_LENGTH = 500;

/**
 * Regular expressions that could take years to search a long text. These checks are simple, so they also refuse some
 * harmless patterns.
 */
const BACKTRACKING_SHAPES = [
  /\([^)]*[+*][^)]*\)[+*{]/, // A repetition inside a repeated group.
  /(\.\*){2}|(\.\+){2}/,
  /\([^)]*\|[^)]*\)[+*{]/, // Alternatives inside a repeated group.
];

/** Checks the file, and whether the labels in it exist in the workspace. */
export function validateHooks(workspaceRoot: string): ValidationResult {
  return validateFile(
    join(workspaceRoot, FILE),
    FILE,
    warning('', 'hooks.json does not exist (no hooks configured)'),
    (text) => {
      const result = validateHooksContent(text);
      if (!result.valid) return result;
      const file = HooksConfigSchema.parse(JSON.parse(text));
      return joinResults([result, toResult([...findUnknownLabels(file, workspaceRoot)])]);
    },
  );
}

export function validateHooksContent(text: string): ValidationResult {
  let content: unknown;
  try {
    // Unlike the checks of other files, does not remove a byte-order mark at the start, because the hook system refuses
    // a file with such a mark.
    content = JSON.parse(text);
  } catch (reason) {
    return toResult([error('', `Invalid JSON: ${reasonOf(reason)}`)]);
  }
  return validateValue(content, FILE, HooksConfigSchema, (file) => [...findIssues(file)]);
}

function* findIssues(file: HooksFile): Generator<ValidationIssue> {
  const events = Object.entries(normalizeHooks(file).hooks);
  if (events.every(([, matchers]) => matchers.length === 0)) {
    const examples = 'Add hook definitions under event names like "SessionStatusChange" or "LabelAdd"';
    yield warning('hooks', 'No hooks configured', examples);
  }
  for (const name of Object.keys(file.hooks)) {
    const event = DEPRECATED_EVENT_ALIASES.get(name);
    if (!event) continue;
    yield warning(
      `hooks.${name}`,
      `Event '${name}' has been renamed to '${event}'. The old name still works but is deprecated.`,
      `Rename '${name}' to '${event}' in your hooks.json`,
    );
  }
  for (const [event, matchers] of events) {
    for (const [i, matcher] of matchers.entries()) yield* checkMatcher(matcher, event, `hooks.${event}[${i}]`);
  }
}

function* checkMatcher(
  { matcher, cron, timezone, permissionMode }: HookMatcher,
  event: string,
  place: string,
): Generator<ValidationIssue> {
  if (permissionMode === 'allow-all') {
    yield warning(
      `${place}.permissionMode`,
      'permissionMode "allow-all" bypasses all security checks — use with caution',
      'Consider using "safe" or "ask" permission mode instead',
    );
  }
  if (matcher) yield* checkPattern(matcher, `${place}.matcher`);
  if (cron) yield* checkCron(cron, `${place}.cron`);
  if (timezone && !isTimezone(timezone)) {
    yield error(
      `${place}.timezone`,
      `Invalid timezone: ${timezone}`,
      'Use IANA timezone format like "Europe/Budapest" or "America/New_York"',
    );
  }
  if (cron && event !== 'SchedulerTick') {
    yield warning(
      `${place}.cron`,
      'Cron expressions are only used for SchedulerTick events',
      'Move this hook to the SchedulerTick event or use matcher instead',
    );
  }
}

function* checkPattern(pattern: string, place: string): Generator<ValidationIssue> {
  if (pattern.length > MAX_REGEX_LENGTH) {
    yield error(
      place,
      `Regex pattern too long (${pattern.length} chars, max ${MAX_REGEX_LENGTH})`,
      'Simplify the regex pattern or split into multiple matchers',
    );
    return;
  }
  try {
    new RegExp(pattern);
  } catch (reason) {
    yield error(
      place,
      `Invalid regex pattern: ${reasonOf(reason)}`,
      'Fix the regex pattern or remove the matcher to match all events',
    );
    return;
  }
  if (BACKTRACKING_SHAPES.some((shape) => shape.test(pattern))) {
    yield error(
      place,
      'Regex pattern rejected: potential catastrophic backtracking (ReDoS)',
      'Avoid nested quantifiers like (a+)+, (.*)+, (.+)*, ([a-z]+)+, and repeated alternation like (a|a)+',
    );
  }
}

function* checkCron(expression: string, place: string): Generator<ValidationIssue> {
  try {
    parseCron(expression);
  } catch (reason) {
    yield error(
      place,
      `Invalid cron expression: ${reasonOf(reason)}`,
      'Use standard 5-field cron format: minute hour day-of-month month day-of-week',
    );
  }
}

function isTimezone(name: string): boolean {
  try {
    new Intl.DateTimeFormat('en', { timeZone: name });
    return true;
  } catch {
    return false;
  }
}

/**
 * Yields a warning for each label that does not exist. The warning contains the event's name and the position as they
 * stand in the file, so that people find the place.
 */
function* findUnknownLabels(file: HooksFile, workspaceRoot: string): Generator<ValidationIssue> {
  for (const [name, matchers] of Object.entries(file.hooks)) {
    for (const [i, { labels = [] }] of matchers.entries()) {
      for (const labelId of labels.map(extractLabelId)) {
        if (hasLabel(workspaceRoot, labelId)) continue;
        yield warning(
          `hooks.${name}[${i}].labels`,
          `Label "${labelId}" does not exist in workspace`,
          'Create this label in labels/config.json or use an existing label ID',
        );
      }
    }
  }
}

function hasLabel(workspaceRoot: string, labelId: string): boolean {
  try {
    return isValidLabelId(workspaceRoot, labelId);
  } catch {
    // The labels file is damaged, so no label can be checked. The validation of the labels file reports the damage.
    return true;
  }
}
