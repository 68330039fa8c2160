import type { StoredMessage } from '@zorva-agent/core';
import type { Page } from 'playwright-core';
import { openRoute } from './running-application.ts';

/** Selects the element that scrolls the turns. */
export const VIEWPORT = '[data-conversation] [data-radix-scroll-area-viewport]';

export async function openSession(page: Page, sessionId: string): Promise<void> {
  await openRoute(page, `allSessions/session/${sessionId}`);
  await page.locator(VIEWPORT).waitFor();
  await page.locator('#_loader').waitFor({ state: 'detached' });
}

/** Adds ids and ascending times to the messages. */
export function storedMessages(...messages: Omit<StoredMessage, 'id'>[]): StoredMessage[] {
  return messages.map((message, index) => ({ id: `m${index}`, ...message, timestamp: index + 1 }));
}

/**
 * Returns a conversation in which every second turn is a question: "Question 0", "Question 1" and so on. The others
 * contain a command and an answer.
 */
export function longConversation(turns: number): StoredMessage[] {
  const exchange = (number: number): Omit<StoredMessage, 'id'>[] => [
    { type: 'user', content: `Question ${number}` },
    {
      type: 'tool',
      content: '',
      toolName: 'Bash',
      toolUseId: `call-${number}`,
      toolInput: { command: `grep -rn order${number} src` },
      toolResult: 'src/cart.ts:12: const order = await load();\n'.repeat(5),
      toolStatus: 'completed',
    },
    {
      type: 'assistant',
      content: `Answer ${number}: the **total** is rounded once.\n\n- in \`sum\`\n- not for each line`,
    },
  ];
  return storedMessages(...Array.from({ length: turns / 2 }, (_, number) => exchange(number)).flat());
}
