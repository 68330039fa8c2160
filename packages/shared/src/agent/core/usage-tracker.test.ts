/*
 * Checks the token arithmetic of the usage tracker: the context size comes from the latest call
 * alone, whereas output adds up over a turn and completed turns add up over the session.
 */
import { expect, test } from 'vitest';
import { createUsageTracker } from './usage-tracker.ts';

test('the context size is that of the latest call, including cached tokens', () => {
  const updates: unknown[] = [];
  const tracker = createUsageTracker({ contextWindow: 250, onUsageUpdate: (update) => updates.push(update) });
  expect([tracker.getContextUsagePercent(), tracker.isContextFilling()]).toEqual([undefined, false]);
  tracker.recordMessageUsage({ inputTokens: 150, cacheReadTokens: 10, cacheCreationTokens: 40 });
  // 150 + 10 + 40 = 200 of 250 tokens is exactly 80 percent, and the limit must be exceeded. 201
  // tokens, or 80.4 percent, do so.
  expect([tracker.getContextUsagePercent(), tracker.isContextFilling()]).toEqual([80, false]);
  tracker.recordMessageUsage({ inputTokens: 201 });
  expect([tracker.isContextFilling(), tracker.isContextCritical()]).toEqual([true, false]);
  expect(updates).toMatchObject([{ inputTokens: 200, contextWindow: 250 }, { inputTokens: 201 }]);
});

test('a turn has the latest call’s input and the output of all its calls; the session adds up its turns', () => {
  const tracker = createUsageTracker({ contextWindow: 1000 });
  // Without any recorded call there is no usage to add, so the turn is not counted.
  tracker.recordTurnComplete();
  expect(tracker.getSessionUsage().messageCount).toBe(0);
  tracker.recordMessageUsage({ inputTokens: 100, outputTokens: 5 });
  tracker.recordMessageUsage({ inputTokens: 50, outputTokens: 7, cacheReadTokens: 150 });
  expect(tracker.getTurnUsage()).toMatchObject({ inputTokens: 200, outputTokens: 12, cacheReadTokens: 150 });
  // The default argument would be the latest call, with 7 output tokens instead of 5 + 7 = 12.
  tracker.recordTurnComplete(tracker.getTurnUsage());
  expect(tracker.getTurnUsage()).toMatchObject({ inputTokens: 200, outputTokens: 0 });
  expect(tracker.getSessionUsage()).toMatchObject({ totalInputTokens: 200, totalOutputTokens: 12, messageCount: 1 });
  // 150 cached of 200 input tokens. A reset clears these totals but keeps the context window.
  expect(tracker.getCacheHitRate()).toBe(0.75);
  tracker.reset();
  expect([tracker.getLastMessageUsage(), tracker.getCacheHitRate(), tracker.getContextWindow()]).toEqual([
    null,
    0,
    1000,
  ]);
});
