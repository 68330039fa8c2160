/*
 * Tests the replacement of oversized tool answers with real files and fake summarizers. Each call
 * that saves a file gets a new session folder, except where two answers must meet in the same one,
 * so the files found there come from that test alone.
 */
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { handleLargeResponse } from './large-responses.ts';

const newSession = () => mkdtempSync(join(homedir(), 'session-'));
const context = { toolName: '../api_crm', path: '/find?q=a b', input: {}, intent: 'Find Ann' };
/**
 * Has 60001 characters, which at four per token round up to 15001 tokens, one above the limit.
 * Without its first character, it has exactly 15000 tokens and is left alone.
 */
const large = 'x'.repeat(60_001);

test('a text of at most 15000 tokens stays as it is', async () => {
  expect(await handleLargeResponse({ text: large.slice(1), sessionPath: newSession(), context })).toBeNull();
});

test('the whole text is saved, and the model receives a summary and the path of the file', async () => {
  const sessionPath = newSession();
  const summarize = vi.fn(async () => 'Ann is there.');
  const message = await handleLargeResponse({ text: large, sessionPath, context, summarize, hasTransformData: true });

  const [file = ''] = readdirSync(join(sessionPath, 'long_responses'));
  // The slash in the tool's name becomes an underscore, which keeps the dots within a plain file
  // name. The double underscore is the separator followed by the replaced slash of "/find".
  expect(file).toMatch(/^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}_\.\._api_crm__find_q_a_b\.txt$/);
  const path = join(sessionPath, 'long_responses', file);
  expect(readFileSync(path, 'utf8')).toBe(large);
  expect(message).toBe(
    `[Large response (~15001 tokens) summarized]

Full data saved to: ${path}
- Use Read/Grep to access specific content
- Use transform_data with inputFiles: ["long_responses/${file}"] for data analysis

Ann is there.`,
  );
  expect(summarize).toHaveBeenCalledWith(
    expect.stringMatching(/Request parameters: \{\}\n\n.*"Find Ann"\n\n\nYour task/),
  );
});

test('without a summary, the model receives the beginning', async () => {
  const preview = /^\[Response too large \(~\d+ tokens\)\]\n\n(Full[^]*\n\n)?Preview:\n\S{1999,2000}\.\.\.$/;
  const summarize = vi.fn(async () => 'Too long to ask for.');
  const failing = () => Promise.reject(new Error('Offline'));
  const texts = await Promise.all([
    handleLargeResponse({ text: 'x'.repeat(400_001), sessionPath: newSession(), context, summarize }),
    handleLargeResponse({ text: large, sessionPath: newSession(), context, summarize: failing }),
    handleLargeResponse({ text: large, sessionPath: newSession(), context, summarize: async () => null }),
    // The session's folder does not exist, as after deleting the session.
    handleLargeResponse({ text: large, sessionPath: join(homedir(), 'gone'), context, summarize }),
  ]);
  for (const text of texts) expect(text).toMatch(preview);
  expect(texts.join()).not.toContain('transform_data'); // the model does not have this tool
  expect(texts.map((text) => text?.includes('Full data'))).toEqual([true, true, true, false]);
  // Concerns the first and the last answer: 400001 characters make 100001 tokens, one too many for
  // a summary, and no summary is requested when the file could not be saved.
  expect(summarize).not.toHaveBeenCalled();
});

test('answers that arrive at the same time do not replace each other', async () => {
  const sessionPath = newSession();
  // Fixes the clock, so that both names begin with the same time and only the search for a free
  // name keeps them apart.
  vi.setSystemTime(0);
  await Promise.all(['a', 'b'].map((end) => handleLargeResponse({ text: large + end, sessionPath, context })));
  vi.useRealTimers();
  expect(readdirSync(join(sessionPath, 'long_responses'))).toHaveLength(2);
});
