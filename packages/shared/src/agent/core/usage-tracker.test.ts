import { expect, test } from 'vitest';
import { UsageTracker, type UsageUpdate } from './usage-tracker.ts';

test('tells the size of the latest context, and how much of all input the cache had', () => {
  const updates: UsageUpdate[] = [];
  const tracker = new UsageTracker({ onUsageUpdate: (update) => updates.push(update) });
  tracker.recordMessageUsage({ inputTokens: 0 });
  tracker.setContextWindow(1000);
  tracker.recordMessageUsage({ inputTokens: 50, cacheCreationTokens: 50 });
  tracker.recordMessageUsage({ inputTokens: 20, cacheReadTokens: 80 });
  tracker.reset();
  tracker.recordMessageUsage({ inputTokens: 10 });
  expect(updates).toEqual([
    { inputTokens: 0, contextWindow: undefined, cacheHitRate: 0 },
    { inputTokens: 100, contextWindow: 1000, cacheHitRate: 0 },
    { inputTokens: 100, contextWindow: 1000, cacheHitRate: 0.4 },
    { inputTokens: 10, contextWindow: 1000, cacheHitRate: 0 },
  ]);
});
