import type { Turn } from './rules.ts';

/** One entry of a conversation, in the same form for all APIs. */
export interface Entry {
  from: 'user' | 'tool' | 'model';
  text: string;
}

/** Returns the user's latest text, how many times the model has called tools since then, and the latest results. */
export function progressOf(entries: Entry[]): Pick<Turn, 'userText' | 'round' | 'toolResults'> {
  let userText = '';
  let rounds: string[][] = [];
  let previous: Entry['from'] | undefined;
  for (const { from, text } of entries) {
    if (from === 'tool') {
      if (previous !== 'tool') rounds.push([]);
      rounds.at(-1)?.push(text);
    }
    const said = from === 'user' ? withoutReminders(text) : '';
    if (said) [userText, rounds] = [said, []];
    previous = from;
  }
  return { userText, round: rounds.length, toolResults: rounds.at(-1) ?? [] };
}

const REMINDERS = [
  'system-reminder',
  'environment_context',
  'user_instructions',
  'permissions instructions',
  'current_datetime',
  'reminder',
];
const REMINDER = new RegExp(`<(${REMINDERS.join('|')})>.*?</\\1>`, 'gs');

/** Removes the tagged texts that agent runtimes add, so that the rules see only the original text. */
export function withoutReminders(text: string): string {
  return text.replace(REMINDER, '').trim();
}
