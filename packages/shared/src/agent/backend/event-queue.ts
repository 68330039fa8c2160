import type { AgentEvent } from '@zorva-agent/core';
import type { AgentEventStream } from './types.ts';

/** Makes a turn's stream of events that a runtime reports through callbacks. One agent reads it, turn after turn. */
export class EventQueue {
  #events: AgentEvent[] = [];
  #isComplete = false;
  #wakeReader = () => {};

  enqueue(event: AgentEvent): void {
    this.#events.push(event);
    this.#wakeReader();
  }

  /** The turn is over: the stream ends behind what is queued. */
  complete(): void {
    this.#isComplete = true;
    this.#wakeReader();
  }

  /** For the next turn. The stream of the one before has ended. */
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
