/*
 * Checks the rating of hand-offs and the planning of bulk changes with tables of cases. Both
 * functions are pure, so a case is just input and expected output.
 */
import { expect, test } from 'vitest';
import { EMPTY_BULK_FORM, planBulkChange, relate, type BulkForm } from './team-analysis.ts';

/**
 * Each letter becomes one slug: 'abb' gives a, b and b again.
 */
const agent = (skills: string, sources: string) => ({
  skillSlugs: [...skills],
  enabledSourceSlugs: [...sources],
  systemPrompt: 'Work.',
});

// In the first case the skill b counts once despite its duplicate: 2 for b plus 1 for the source x
// makes 3, which is "high".
test.each([
  [agent('abb', 'x'), agent('bc', 'xy'), 3, 'high', []],
  [agent('', 'x'), agent('a', 'x'), 1, 'medium', []],
  [agent('a', 'x'), agent('b', 'y'), 0, 'low', ['参照ソースが重なっていない', 'スキル共通点が少ない']],
  [agent('a', 'x'), undefined, 0, 'low', ['受け側の指示文が未設定']],
])('hand-off %#', (from, to, score, band, handoffRiskFlags) => {
  expect(relate(from, to)).toMatchObject({ score, band, handoffRiskFlags });
});

test.each<[Partial<BulkForm>, string[], object]>([
  [{ permissionMode: 'ask', model: ' ', directive: ' ' }, [], {}],
  [{ permissionMode: 'safe' }, ['権限: Ask to Edit → Explore'], { permissionMode: 'safe' }],
  [{ model: 'new' }, [], {}],
  [{ model: 'new ', modelMode: 'overwrite' }, ['モデル: old → new'], { model: 'new' }],
  [{ directive: 'D' }, ['方針プロンプト: 先頭追加'], { systemPrompt: 'D\n\nX' }],
  [{ directive: 'D', directiveMode: 'append' }, ['方針プロンプト: 末尾追加'], { systemPrompt: 'X\n\nD' }],
  [{ directive: 'X', directiveMode: 'replace' }, ['方針プロンプト: 置換'], {}],
])('the bulk change %j', (form, changes, update) => {
  // Each case starts from these settings, so `permissionMode: 'ask'` in a form changes nothing.
  const settings = { permissionMode: 'ask', model: 'old', systemPrompt: 'X' } as const;
  expect(planBulkChange(settings, { ...EMPTY_BULK_FORM, ...form })).toEqual({ changes, update });
});
