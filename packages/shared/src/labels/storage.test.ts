/*
 * Exercises reading, repairing, saving and validating the labels file in a temporary workspace.
 * Reading is lenient: it skips what it cannot use and falls back to the built-in labels, whereas
 * validation reports each problem with its path. Several tests compare the file's content after a
 * read or a change, because reading can itself write the file, and saving must keep what reading
 * left out. `root` and `file` are set anew before each test.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE } from './index.ts';
import { moveLabel, updateLabel } from './operations.ts';
import {
  isValidLabelId,
  listLabels,
  listLabelsFlat,
  loadLabelConfig,
  saveLabelConfig,
  validateLabels,
  validateLabelsContent,
} from './storage.ts';

let root: string;
let file: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'labels-'));
  // The defaults are stored only in a folder that already has entries. Without this file, the
  // first test would find no labels file to read.
  writeFileSync(join(root, 'config.json'), '{}');
  file = join(root, LABEL_CONFIG_FILE);
});
afterEach(() => rmSync(root, { recursive: true }));

function write(text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

test('a workspace without a file gets the built-in labels', () => {
  expect(validateLabels(root)).toMatchObject({ valid: true, warnings: [{ path: '' }] });
  // Four top-level labels and six children make ten. This read also creates the file, which is why
  // the second validation no longer gives a warning.
  expect(listLabelsFlat(root)).toHaveLength(10);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(getDefaultLabelConfig());
  expect(validateLabels(root)).toEqual({ valid: true, errors: [], warnings: [] });
  expect([isValidLabelId(root, 'bug'), isValidLabelId(root, 'feature')]).toEqual([true, false]);
});

test.each([
  ['no JSON', '{ "labels": ['],
  ['no list', '{ "labels": { "bug": {} } }'],
])('%s gives the built-in labels, which never take the place of the file', (_, text) => {
  write(text);
  const config = loadLabelConfig(root);
  expect(config).toEqual(getDefaultLabelConfig());
  // Loading hides the damage by returning the defaults, so saving has to check the file again
  // before it writes. Otherwise the defaults would replace the user's text.
  expect(() => saveLabelConfig(root, config)).toThrow('labels/config.json が壊れています');
  expect(readFileSync(file, 'utf8')).toBe(text);
  // The refused save must not leave a temporary file or a copy behind either.
  expect(readdirSync(dirname(file))).toEqual(['config.json']);
});

const FIELDS = ['id', 'name', 'color', 'icon', 'valueType', 'autoRules'];
const WRONG_VALUES = [null, 5, 'nonsense', {}, [null, 'nonsense']];

test.each([...FIELDS, 'children'])(
  'a label with an invalid "%s" does not hide the others, and null is never returned',
  (field) => {
    const labels = [
      { id: 'a', name: 'A' },
      { id: 'b', name: 'B', children: [{ id: 'c', name: 'C' }] },
      { id: 'd', name: 'D' },
    ];
    for (const wrong of WRONG_VALUES) {
      write(
        JSON.stringify({ labels: labels.map((label) => (label.id === 'b' ? { ...label, [field]: wrong } : label)) }),
      );
      const ids = listLabelsFlat(root).map(({ id }) => id);
      // The broken label 'b' need not keep its id, since an unusable id is replaced by one made
      // from the name, but its child 'c' must survive. If `children` itself is replaced, 'c' is
      // gone from the file, and 'b' is required instead.
      expect(ids).toEqual(expect.arrayContaining(field === 'children' ? ['a', 'b', 'd'] : ['a', 'c', 'd']));
      expect(ids.every(Boolean)).toBe(true);
      expect(JSON.stringify(listLabels(root))).not.toContain('null');
    }
  },
);

test('entries that are not labels are kept in place when the file changes', () => {
  const child = { id: 'b', name: 'B' };
  // Keys are case-sensitive, so the object with `Id` has neither an id nor a name and is skipped
  // like the plain text.
  const strangers = ['note to myself', { Id: 'urgent' }];
  write(
    JSON.stringify({
      labels: [strangers[0], { id: 'a', name: 'A', children: [strangers[1], child], autoRules: ['x'] }],
    }),
  );
  expect(listLabels(root)).toEqual([{ id: 'a', name: 'A', children: [child], autoRules: [] }]);
  updateLabel(root, 'a', { name: 'New' });
  moveLabel(root, 'b');
  // Two operations have each read and rewritten the file by now. The skipped entries are still in
  // the lists they came from, and the unusable rule 'x' is back in `autoRules`, although
  // `listLabels` showed an empty list.
  expect(JSON.parse(readFileSync(file, 'utf8')).labels).toEqual([
    { id: 'a', name: 'New', children: [strangers[1]], autoRules: ['x'] },
    child,
    strangers[0],
  ]);
});

test('an old colour is replaced in the file, and everything else stays', () => {
  const rest = { version: 1, smartLabels: [{ id: 'smart-urgent' }] };
  // The file starts with a byte order mark, which `JSON.parse` rejects. The id 'A b' would fail
  // validation, but loading accepts it.
  write(`\uFEFF${JSON.stringify({ ...rest, labels: [{ id: 'A b', name: '', color: 'text-accent', note: 1 }] })}`);
  const labels = [{ id: 'A b', name: '', color: 'accent', note: 1 }];
  // This read replaces the colour and writes the file back, so it must come before the check of
  // the file.
  expect(listLabels(root)).toEqual(labels);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ ...rest, labels });
});

describe('validation', () => {
  const check = (labels: unknown) => {
    const { errors, warnings } = validateLabelsContent(JSON.stringify({ version: 1, labels }));
    return [...errors, ...warnings].map(({ severity, path, message }) => `${severity} ${path}: ${message}`);
  };
  const label = (id: string, more: object = {}) => ({ id, name: id, ...more });
  // Builds a chain of labels, so branch(3) is l3 with l2 with l1. The ids differ, which keeps
  // duplicate errors out of the depth test.
  const branch = (depth: number): object => label(`l${depth}`, { children: depth > 1 ? [branch(depth - 1)] : [] });

  test('an id must be unique in the whole tree', () => {
    expect(check([label('a', { children: [label('b')] }), label('b')])).toEqual([
      "error labels[1].id: Duplicate label ID 'b' — IDs must be globally unique across the tree",
    ]);
  });

  test('the tree has five levels at most', () => {
    expect(check([branch(5)])).toEqual([]);
    // The path names the child list of the label on level five. Levels six and seven together give
    // one error, so the check does not descend further.
    expect(check([branch(7)])).toEqual([
      `error labels${'[0].children'.repeat(5)}: Label tree exceeds maximum depth of 5 levels`,
    ]);
  });

  test('errors in the structure are reported without others, at any depth', () => {
    const wrong = { id: 'a_b', name: '', color: 'red', valueType: 'time', autoRules: [{ pattern: '' }] };
    // The inner 'a' repeats its parent's id, yet no duplicate is expected: the checks across the
    // tree run only once the structure is valid. Structural paths use dots, as in labels.0, and
    // the others use brackets.
    expect(check([label('a', { children: [label('a'), wrong] })])).toEqual([
      expect.stringContaining('error labels.0.children.1.id: Label ID must be a simple slug'),
      'error labels.0.children.1.name: Label name is required',
      expect.stringContaining('error labels.0.children.1.color: Invalid color "red"'),
      expect.stringContaining('error labels.0.children.1.valueType:'),
      'error labels.0.children.1.autoRules.0.pattern: Auto-label rule pattern is required',
    ]);
  });

  const nested = 'error labels[0].autoRules[0].pattern: Pattern contains nested quantifiers';
  const noGroup = 'warning labels[0].autoRules[0].pattern: Pattern has no capture groups';
  const invalid = 'error labels[0].autoRules[0].pattern: Invalid regex pattern';
  // In '(a+)?' the group is not repeated, and '(a|b)+' has no repetition inside, so neither is an
  // error. A pattern that does not compile gives just that error, without the warning about
  // groups.
  test.each([
    ['(a+)+', undefined, [nested]],
    ['(\\w*)*', undefined, [nested]],
    ['(?:x+)+', undefined, [nested, noGroup]],
    ['(a+){2,5}', undefined, [nested]],
    ['(\\d+)(?:\\.\\d+)*', undefined, [nested]],
    ['(a|b)+', undefined, []],
    ['(a+)?', undefined, []],
    ['abc', 'i', [noGroup]],
    ['(?<name>x)', undefined, [noGroup]],
    ['(abc', undefined, [invalid]],
    ['(abc)', 'gg', [invalid]],
  ])('the rule %s with the flags %s', (pattern, flags, issues) => {
    // `JSON.stringify` leaves out undefined flags, so those rules arrive without the field.
    // Comparing whole lists also rules out additional issues.
    expect(check([label('a', { autoRules: [{ pattern, flags }] })])).toEqual(
      issues.map((issue) => expect.stringContaining(issue)),
    );
  });
});
