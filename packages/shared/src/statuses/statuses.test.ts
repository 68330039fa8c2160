/*
 * Checks how a workspace's statuses and icons are loaded, repaired, saved and validated, using
 * real files in a temporary folder. Each test starts without a configuration file and writes the
 * text it needs, often damaged or unusual. Several tests then compare both the returned statuses
 * and the file's content, because loading can itself write to the file.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { recordLog } from '../utils/test-log.ts';
import {
  downloadStatusIcon,
  findStatusIcon,
  getDefaultStatusConfig,
  getStatusCategory,
  listStatuses,
  loadStatusConfig,
  saveStatusConfig,
  STATUS_CONFIG_FILE,
  statusNeedsIconDownload,
  updateStatus,
  validateSessionStatus,
  validateStatuses,
  validateStatusesContent,
} from './index.ts';

let root: string;
let file: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'statuses-'));
  file = join(root, STATUS_CONFIG_FILE);
  // `writeFileSync` needs this folder. It also gives the workspace an entry, and
  // `ensureDefaultIconFiles` writes no icons while `hasEntries` is false.
  mkdirSync(dirname(file));
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

/**
 * The order equals that of "backlog", so sorting has a tie to resolve.
 */
const blocked = {
  id: 'blocked',
  label: 'Blocked',
  category: 'open',
  isFixed: false,
  isDefault: false,
  order: 0,
} as const;

/**
 * Puts the extra entries after the built-in ones, so tests find them at the end of the list. The
 * type is `object` so that entries which are not statuses can be passed too.
 */
function configWith(...more: object[]) {
  const config = getDefaultStatusConfig();
  return { ...config, statuses: [...config.statuses, ...more] };
}

test('a workspace without a file has the built-in statuses and their icons', () => {
  expect(listStatuses(root).map(({ id }) => id)).toEqual(['backlog', 'todo', 'needs-review', 'done', 'cancelled']);
  expect(existsSync(file)).toBe(false);
  // There are six icons for five statuses, because the icons come from `DEFAULT_ICON_SVGS` and not
  // from the list of statuses.
  expect(readdirSync(join(root, 'statuses/icons'))).toHaveLength(6);
  rmSync(join(root, 'statuses/icons/done.svg'));
  loadStatusConfig(root);
  expect(findStatusIcon(root, 'done')).toBe(join(root, 'statuses/icons/done.svg'));
  rmSync(join(root, 'statuses/icons/done.svg'));
  // An icon with another extension counts as well, so loading must not put the built-in SVG beside
  // it.
  writeFileSync(join(root, 'statuses/icons/done.png'), 'my own');
  loadStatusConfig(root);
  expect(findStatusIcon(root, 'done')).toBe(join(root, 'statuses/icons/done.png'));
});

test('statuses are listed by order, and those with equal numbers as in the file', () => {
  // The text starts with a byte order mark, which `JSON.parse` alone would reject. "blocked" and
  // "backlog" both have order 0, and the stable sort leaves "backlog" first.
  writeFileSync(file, `\uFEFF${JSON.stringify(configWith(blocked))}`);
  expect(
    listStatuses(root)
      .map(({ id }) => id)
      .slice(0, 3),
  ).toEqual(['backlog', 'blocked', 'todo']);
});

test.each([
  ['no JSON', '{ "statuses": ['],
  ['no list', '{ "statuses": {} }'],
])('%s gives the built-in statuses, and the file is never lost', (_, text) => {
  writeFileSync(file, text);
  expect(loadStatusConfig(root)).toEqual(getDefaultStatusConfig());
  expect(readFileSync(file, 'utf8')).toBe(text);
  expect(validateSessionStatus(root, 'blocked')).toBe('todo');

  // What is saved here is the built-in list that stood in for the unreadable file. The save has to
  // fail before it writes anything.
  expect(() => saveStatusConfig(root, loadStatusConfig(root))).toThrow('statuses/config.json が壊れています');
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test.each(['id', 'label', 'color', 'icon', 'category', 'isFixed', 'isDefault', 'order'])(
  'a status with an invalid "%s" does not hide the others, and null is never returned',
  (field) => {
    for (const id of ['blocked', 'todo', 'done'])
      for (const wrong of [null, 5, 'nonsense', {}, []]) {
        const statuses = [...getDefaultStatusConfig().statuses, blocked];
        const spoilt = statuses.map((status) => (status.id === id ? { ...status, [field]: wrong } : status));
        writeFileSync(file, JSON.stringify({ statuses: spoilt }));
        const listed = listStatuses(root);
        // Leaves out only a spoilt "blocked", whose id may have become "nonsense". If the id of
        // "done" is spoilt, `readStatusFile` adds the built-in "done" again, so it is still
        // expected.
        const others = statuses.map((status) => status.id).filter((other) => other !== id || id !== 'blocked');
        expect(listed.map((status) => status.id)).toEqual(expect.arrayContaining(others));
        // With a wrong category, "done" takes "closed" from the built-in status of the same id,
        // not the "open" of `LAST`.
        expect(getStatusCategory(root, 'done')).toBe('closed');
        expect(JSON.stringify(listed)).not.toContain('null');
      }
  },
);

test('entries that are not statuses are kept when the file changes', () => {
  // The schema refuses an array, and `Id` is not `id`, so the second entry has neither an id nor a
  // label.
  const strangers = [[], { Id: 'urgent' }];
  writeFileSync(file, JSON.stringify(configWith(...strangers, blocked)));
  updateStatus(root, 'blocked', { label: 'Held' });
  // The skipped entries are written back after the valid ones, so "blocked" now precedes them
  // although it was last in the file.
  expect(JSON.parse(readFileSync(file, 'utf8')).statuses.slice(-3)).toEqual([
    { ...blocked, label: 'Held' },
    ...strangers,
  ]);
});

test('an old colour is replaced in the file', () => {
  // `note` is unknown to the schema and has to survive both the loading and the rewriting.
  writeFileSync(file, JSON.stringify(configWith({ ...blocked, color: 'text-error', note: 'mine' })));
  const expected = { ...blocked, color: 'destructive', note: 'mine' };
  expect(loadStatusConfig(root).statuses.at(-1)).toEqual(expected);
  expect(JSON.parse(readFileSync(file, 'utf8')).statuses.at(-1)).toEqual(expected);
});

test('a session is shown with a status that exists', () => {
  writeFileSync(file, JSON.stringify(configWith(blocked)));
  const config = loadStatusConfig(root);
  const warnings = recordLog('warn');
  // With the file gone, "blocked" is known only from `config`, so the next call proves that the
  // passed configuration is used.
  rmSync(file);
  expect(validateSessionStatus(root, 'blocked', config)).toBe('blocked');
  expect(validateSessionStatus(root, '', config)).toBe('todo');
  expect(warnings).toEqual([]);
  // Both calls fall back, but only the first logs. The set of reported statuses outlives a test,
  // yet its keys contain `root`, which is new each time, so earlier tests cannot suppress this
  // warning.
  expect([1, 2].map(() => validateSessionStatus(root, 'blocked'))).toEqual(['todo', 'todo']);
  expect(warnings).toHaveLength(1);
  expect([getStatusCategory(root, 'done'), getStatusCategory(root, 'blocked')]).toEqual(['closed', null]);
});

test('a downloaded icon replaces the old one, and an invalid id gets none', async () => {
  let requests = 0;
  const server = createServer((_, response) => {
    requests++;
    // In `latin1`, `\x89` is sent as the single byte with which a PNG file begins. UTF-8 would
    // turn it into two bytes.
    response.writeHead(200, { 'content-type': 'image/png' }).end('\x89PNG', 'latin1');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const bound = server.address();
  const icon = `http://127.0.0.1:${typeof bound === 'object' && bound ? bound.port : ''}/`;
  try {
    expect(statusNeedsIconDownload(root, { ...blocked, icon })).toBe(true);
    mkdirSync(join(root, 'statuses/icons'));
    writeFileSync(join(root, 'statuses/icons/blocked.svg'), 'old');
    expect(statusNeedsIconDownload(root, { ...blocked, icon })).toBe(false);
    // Two downloads run at once in the same folder, and neither may remove or return the other's
    // file.
    const [first, second] = await Promise.all([
      downloadStatusIcon(root, 'blocked', icon),
      downloadStatusIcon(root, 'urgent', icon),
    ]);
    expect([first, second]).toEqual([findStatusIcon(root, 'blocked'), findStatusIcon(root, 'urgent')]);
    const files = readdirSync(join(root, 'statuses/icons')).filter((name) => !name.startsWith('.'));
    // The old `blocked.svg` must be gone. No call in this test loads the configuration, so no
    // built-in icons are in the folder either.
    expect(files.toSorted()).toEqual(['blocked.png', 'urgent.png']);
    expect(await downloadStatusIcon(root, '../blocked', icon)).toBeNull();
    // The id "../blocked" was refused before any request was sent, so the count stays at the two
    // downloads above.
    expect(requests).toBe(2);
  } finally {
    server.close();
  }
});

describe('validation', () => {
  // Puts errors before warnings, so the expected lists below follow that order.
  const check = (config: object) => {
    const { errors, warnings } = validateStatusesContent(JSON.stringify(config));
    return [...errors, ...warnings].map(({ severity, path, message }) => `${severity} ${path}: ${message}`);
  };
  const { statuses } = getDefaultStatusConfig();

  test('the built-in statuses are valid, a missing file is a warning', () => {
    expect(check(getDefaultStatusConfig())).toEqual([]);
    expect(validateStatuses(root)).toMatchObject({ valid: true, warnings: [{ path: '' }] });
  });

  test('errors in the list as a whole are reported, such as duplicate or missing statuses', () => {
    const open = [{ ...blocked, id: 'todo' }, blocked, blocked];
    expect(check({ version: 1, statuses: open, defaultStatusId: 'backlog' })).toEqual([
      "error statuses: Required fixed status 'done' is missing",
      "error statuses: Required fixed status 'cancelled' is missing",
      "error statuses[id=blocked]: Duplicate status ID 'blocked'",
      "error defaultStatusId: Default status 'backlog' does not exist in statuses array",
      "warning statuses[id=todo].isFixed: Status 'todo' should have isFixed: true",
      'warning statuses: No status with category "closed" - sessions cannot be archived',
    ]);
    const closed = statuses.map((status) => ({ ...status, category: 'closed' }));
    expect(check({ version: 1, statuses: closed, defaultStatusId: 'todo' })).toEqual([
      'error statuses: No status with category "open" - sessions will not appear in inbox',
    ]);
  });

  test('errors in the structure are reported without others', () => {
    const wrong = { ...blocked, id: 'In Review', label: '', color: 'red' };
    expect(check({ version: 1, statuses: [wrong], defaultStatusId: 'todo' })).toEqual([
      'error statuses.0.id: Status ID must be lowercase alphanumeric with hyphens',
      'error statuses.0.label: Status label is required',
      expect.stringContaining('error statuses.0.color: Invalid color "red"'),
    ]);
  });
});
