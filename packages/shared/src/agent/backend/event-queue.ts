import type { AgentEvent } from '@zorva-agent/core';
import type { AgentEventStream } from './types.ts';

/**
 * Turns the events that a runtime reports through callbacks into a stream. An agent uses one queue for all its turns.
 */
export class EventQueue {
  #events: AgentEvent[] = [];
  #isComplete = false;
  #wakeReader = () => {};

  enqueue(event: AgentEvent): void {
    this.#events.push(event);
    this.#wakeReader();
  }

  /** Ends the stream after the queued events. */
  complete(): void {
    this.#isComplete = true;
    this.#wakeReader();
  }

  /** Prepares for the next turn. Call it only after the previous stream has ended. */
  reset(): void {
    this.#events = [];
    this.#isComplete = false;
  }

  async *drain(): AgentEventStream {
    for (;;) {
      for (let event = this.#events.shift(); event; event = this.#events.shift()) yield event;
      if (this.#isComplete) return;
      await new Promise<void>((resolve) => (this.#wakeReader = resolve));
    }
  }
}
