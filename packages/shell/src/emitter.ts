import type { Off } from './types.ts';

type Listener<Args extends unknown[]> = (...args: Args) => void;

/** Named events with typed arguments. */
export class Emitter<Events extends Record<keyof Events, unknown[]>> {
  readonly #listeners: { [Name in keyof Events]?: Set<Listener<Events[Name]>> } = {};

  /** A listener that is added twice runs twice. Each returned function removes it once. */
  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): Off {
    const added: Listener<Events[Name]> = (...args) => listener(...args);
    const listeners = (this.#listeners[name] ??= new Set());
    listeners.add(added);
    return () => void listeners.delete(added);
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    // Uses a copy of the list, so that listeners added during this loop do not run.
    const listeners = Array.from(this.#listeners[name] ?? []);
    for (const listener of listeners) {
      try {
        listener(...args);
      } catch (error) {
        // Thrown later, so that the other listeners still run and `emit` does not fail.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
