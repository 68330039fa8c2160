import type { PendingPrompt } from '@zorva-agent/core';
import { withoutMentions } from '../mentions/index.ts';
import { expandEnvVars, type Variables } from './environment.ts';
import type { AppEvent } from './events.ts';
import type { MatchedHook } from './matching.ts';

/**
 * Events that occur without a person's action, and when they skip a prompt that they have started before. "permission"
 * skips the prompt while its last run waits for a permission. "end" skips it until its last run has ended. Otherwise a
 * session that changes the labels would start itself again and again.
 */
const WAITS_FOR: Partial<Record<AppEvent, PendingPrompt['waitsFor']>> = {
  SchedulerTick: 'permission',
  LabelConfigChange: 'end',
};

/**
 * Builds the prompt of a hook. Mentions inside the event's values have no effect, because a model may have written a
 * value such as a session's name.
 */
export function toPendingPrompt(
  event: AppEvent,
  { prompt, matcher }: MatchedHook<'prompt'>,
  variables: Variables,
): PendingPrompt {
  const expand = (text: string, write: (value: string) => string) => {
    const written = Object.entries(variables).map(([name, value]) => [name, write(value)]);
    return expandEnvVars(text, { ...process.env, ...Object.fromEntries(written) });
  };
  return {
    origin: `${event} hook ${JSON.stringify({ cron: matcher.cron, prompt })}`,
    waitsFor: WAITS_FOR[event],
    prompt: expand(prompt, withoutMentions),
    mentions: parsePromptReferences(expand(prompt, () => '_')).mentions,
    labels: matcher.labels?.map((label) => expand(label, String)),
    permissionMode: matcher.permissionMode,
  };
}

export function parsePromptReferences(prompt: string): { mentions: string[] } {
  const names = prompt.match(/(?<=(?:^|[\s(])@)[a-z][a-z\d-]*/gi) ?? [];
  return { mentions: [...new Set(names.map((name) => name.toLowerCase()))] };
}
