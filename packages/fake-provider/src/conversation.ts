import type { Turn } from './rules.ts';

/** One entry of a conversation, as all wires have it. */
export interface Entry {
  from: 'user' | 'tool' | 'model';
  text: string;
}

/** Where a conversation stands: what the user said last, and the tool rounds since. */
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

/** The agent runtimes wrap in tags what they add to a text; the rules look at the text alone. */
export function withoutReminders(text: string): string {
  return text.replace(REMINDER, '').trim();
}
