import type { HookDefinition, HookMatcher } from '../hooks/index.ts';
import { matchesCron } from '../scheduler/index.ts';
import { createLogger } from '../utils/index.ts';
import { timeOf, type AppEvent, type EventPayload } from './events.ts';

const log = createLogger('hook-system');

/** A hook, together with the matcher that contains it. */
export type MatchedHook<Type extends HookDefinition['type']> = Extract<HookDefinition, { type: Type }> & {
  matcher: HookMatcher;
};

export function hooksOfType<Type extends HookDefinition['type']>(type: Type, matchers: HookMatcher[]) {
  return matchers
    .flatMap((matcher) => matcher.hooks.map((hook) => ({ ...hook, matcher })))
    .filter((hook): hook is typeof hook & MatchedHook<Type> => hook.type === type);
}

export function matcherMatches(
  { enabled, cron, timezone, matcher = '' }: HookMatcher,
  event: AppEvent,
  payload: EventPayload,
): boolean {
  if (enabled === false) return false;
  if (event === 'SchedulerTick') return !!cron && matchesCron(cron, timezone, timeOf(payload).getTime());
  try {
    return new RegExp(matcher).test(getMatchValue(payload));
  } catch (error) {
    log.warn(`A matcher of ${event} is passed over:`, error);
    return false;
  }
}

/** Returns the value that a matcher's pattern is tested against. No payload has more than one of these fields. */
function getMatchValue({ label, newMode, isFlagged, newState }: EventPayload): string {
  return String(label ?? newMode ?? isFlagged ?? newState ?? '');
}
