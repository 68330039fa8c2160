import type { PendingPrompt } from '@zorva-agent/core';
import { withoutMentions } from '../mentions/index.ts';
import { expandEnvVars, type Variables } from './environment.ts';
import type { AppEvent } from './events.ts';
import type { MatchedHook } from './matching.ts';

/** These come by themselves, however many runs wait. A session that changes the labels raises the second again. */
const WAITS_FOR: Partial<Record<AppEvent, PendingPrompt['waitsFor']>> = {
  SchedulerTick: 'permission',
  LabelConfigChange: 'end',
};

/** An event's values may come from a model, as a session's name does: they switch on no source and call for no skill. */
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
