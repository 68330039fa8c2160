/*
 * Checks how plans become Markdown files and are read back, using a temporary workspace and a
 * fixed clock. The tests cover the file name made from day and title, the round trip through save
 * and load, tolerant parsing of foreign text, and the refusal of names that point outside the
 * plans folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getSessionPlansPath } from '../folders.ts';
import {
  deletePlanFile,
  generatePlanFileName,
  getMostRecentPlanFile,
  listPlanFiles,
  loadPlanFromFile,
  parsePlanFromMarkdown,
  type PlanRecord,
  savePlanToFile,
} from './plans.ts';

let workspace: string;
beforeEach(() => {
  // Months count from 0, so 11 is December. File names and the "Created" line use UTC, so the
  // result does not depend on the machine's time zone. Only Date is replaced, and real timers keep
  // running.
  vi.useFakeTimers({ now: Date.UTC(2026, 11, 21, 9, 30), toFake: ['Date'] });
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});
afterEach(() => vi.useRealTimers());

const session = '261221-brave-otter';
/**
 * Reads the clock at each call, so it has to run inside a test, after the clock is fixed. Both
 * times are then equal, which leaves out the "Updated" line unless a test sets updatedAt.
 */
const planOf = (fields: Partial<PlanRecord>): PlanRecord => ({
  id: 'plan',
  title: '',
  state: 'refining',
  context: '',
  steps: [],
  refinementRound: 0,
  createdAt: Date.now(),
  updatedAt: Date.now(),
  ...fields,
});

// In the last case, the space becomes a hyphen at position 40. The cut after 40 characters keeps
// that hyphen, and a final step removes it, which leaves the 39 letters.
test.each([
  ['what a file system may refuse', { title: 'Fix: login / logout?' }, 'fix-login-logout'],
  ['letters of every script', { title: 'ログインを 直す' }, 'ログインを-直す'],
  ['no title', { context: 'Move the cache' }, 'move-the-cache'],
  ['neither', {}, 'untitled'],
  ['a cut at a hyphen', { title: `${'a'.repeat(39)} bc` }, 'a'.repeat(39)],
])('A plan file is named after the day and the title: %s', (_, fields, name) => {
  expect(generatePlanFileName(planOf(fields), workspace)).toBe(`2026-12-21-${name}`);
});

test('A plan is read back as it was written, and never replaces another plan with the same title', () => {
  // Has a step in each status, a tool, a refinement round and a later updatedAt, so that the
  // optional parts of the format appear in the snapshot.
  const plan = planOf({
    title: 'Login',
    context: 'Two lines\n\nof summary',
    steps: [
      { id: 'step-1', description: 'Read the code', status: 'completed' },
      { id: 'step-2', description: 'Run tests', status: 'in_progress', details: 'Bash' },
      { id: 'step-3', description: 'Tell', status: 'pending' },
    ],
    refinementHistory: [{ round: 1, feedback: 'Shorter', questions: ['Why?', 'When?'] }],
    updatedAt: Date.now() + 1000,
  });
  const files = [savePlanToFile(workspace, session, plan), savePlanToFile(workspace, session, plan)];
  expect(files.map((file) => basename(file))).toEqual(['2026-12-21-login.md', '2026-12-21-login-2.md']);
  expect(readFileSync(files[0] ?? '', 'utf8')).toMatchInlineSnapshot(`
    "# Login

    **Status:** refining
    **Created:** 2026-12-21T09:30:00.000Z
    **Updated:** 2026-12-21T09:30:01.000Z

    ## Summary

    Two lines

    of summary

    ## Steps

    - [x] Read the code
    - [ ] Run tests *(in progress)*
      - Tools: Bash
    - [ ] Tell

    ## Refinement History

    ### Round 1
    **Feedback:** Shorter
    **Questions:** Why?, When?
    "
  `);
  const { title, state, context, steps } = plan;
  // The id comes from the file name, not from the saved plan. Step ids are numbered again by
  // position, so they match here only because the plan already uses that pattern. The tools are
  // not read back, so the expected steps omit them.
  expect(loadPlanFromFile(workspace, session, '2026-12-21-login')).toMatchObject({
    id: '2026-12-21-login',
    title,
    state,
    context,
    steps: steps.map(({ id, description, status }) => ({ id, description, status })),
  });
});

test('A file that an agent wrote in another format is read as far as possible', () => {
  // "soon" is no known state, so "ready" is used. The capital X passes the filter for "- [" but is
  // not recognized as a box, so it stays in the description. The blank line after it ends the
  // list, which drops the last step.
  const text = '# Mine\r\n**Status:** soon\r\n## Steps\r\n\r\n- [X] Odd mark\r\n\r\n- [ ] After a gap';
  expect(parsePlanFromMarkdown(text, 'x')).toMatchObject({
    title: 'Mine',
    state: 'ready',
    steps: [{ description: '- [X] Odd mark', status: 'pending' }],
  });
  expect(parsePlanFromMarkdown('', 'x')).toMatchObject({ title: 'Untitled Plan', context: '', steps: [] });
});

test('Lists the most recently changed plan first, and refuses names that lead out of the folder', () => {
  expect(listPlanFiles(workspace, session)).toEqual([]);
  const folder = getSessionPlansPath(workspace, session);
  mkdirSync(folder, { recursive: true });
  // The index becomes the modification time in seconds. The two files that must not be listed are
  // the newest, so they would come first if they were accepted.
  for (const [seconds, name] of ['a.md', 'b.md', 'notes.txt', '../outside.md'].entries()) {
    writeFileSync(join(folder, name), '# Plan');
    utimesSync(join(folder, name), seconds, seconds);
  }
  expect(listPlanFiles(workspace, session).map(({ name }) => name)).toEqual(['b', 'a']);
  expect(getMostRecentPlanFile(workspace, session)?.path).toBe(join(folder, 'b.md'));
  expect(loadPlanFromFile(workspace, session, '../outside')).toBeNull();
  expect(deletePlanFile(workspace, session, '../outside')).toBe(false);
  expect(deletePlanFile(workspace, '..', 'a')).toBe(false);
  expect(() => savePlanToFile(workspace, session, planOf({}), '../outside')).toThrow('../outside');
  expect(deletePlanFile(workspace, session, 'a')).toBe(true);
  // Deleting also returns false for a missing file. That outside.md still exists shows that its
  // name was the reason for the refusal.
  expect([existsSync(join(folder, 'a.md')), existsSync(join(folder, '../outside.md'))]).toEqual([false, true]);
});
