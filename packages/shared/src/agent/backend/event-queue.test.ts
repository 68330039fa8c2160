/*
 * Takes one EventQueue through two turns, with events queued before reading starts and events
 * reported to a waiting reader.
 */
import { setImmediate as nextRound } from 'node:timers/promises';
import type { AgentEvent } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { EventQueue } from './event-queue.ts';

test('a turn’s events arrive in the order in which they were reported, all of them before the stream ends', async () => {
  const queue = new EventQueue();
  for (const turn of ['first', 'second']) {
    queue.reset();
    const report = (message: string) => queue.enqueue({ type: 'info', message: `${turn} ${message}` });
    const read: AgentEvent[] = [];
    report('one');
    const reading = (async () => {
      for await (const event of queue.drain()) read.push(event);
    })();
    // Lets the reader take the first event and go to sleep, so that the next report has to wake
    // it.
    await nextRound();
    expect(read).toHaveLength(1);
    report('two');
    report('three');
    queue.complete();
    await reading;
    // Stays in the queue until reset() discards it for the next turn.
    report('late');
    const messages = ['one', 'two', 'three'].map((message) => ({ type: 'info', message: `${turn} ${message}` }));
    expect(read).toEqual(messages);
  }
});
