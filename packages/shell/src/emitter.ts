import type { Off } from './types.ts';

type Listener<Args extends unknown[]> = (...args: Args) => void;

/** Named events with typed arguments. */
export class Emitter<Events extends Record<keyof Events, unknown[]>> {
  readonly #listeners: { [Name in keyof Events]?: Set<Listener<Events[Name]>> } = {};

  /** The same listener may be added twice: each call has its own end. */
  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): Off {
    const added: Listener<Events[Name]> = (...args) => listener(...args);
    const listeners = (this.#listeners[name] ??= new Set());
    listeners.add(added);
    return () => void listeners.delete(added);
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    const listeners = Array.from(this.#listeners[name] ?? []); // not those that are added meanwhile
    for (const listener of listeners) {
      try {
        listener(...args);
      } catch (error) {
        // One listener's fault is no reason to leave out the others, nor the sender's business.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
