import type { FieldState } from './pieces.ts';

const MAX_STEPS = 200;
/** Typing is undone in steps. After a pause of this length, the next edit begins a new step. */
const PAUSE_MS = 1000;

/**
 * Undo and redo for the text of a field. The browser's own history cannot be used, because it is lost whenever the
 * content is rebuilt.
 */
export class EditHistory {
  #past: FieldState[] = [];
  #future: FieldState[] = [];
  #last: { group: string; time: number; caret: number } | null = null;

  /** Edits of the same `group` are undone in one step, if each edit continues where the last one ended. */
  record(before: FieldState, after: FieldState, group?: string, time = Date.now()): void {
    const last = this.#last;
    const { start, end } = before.selection;
    const goesOn = last && last.group === group && time - last.time < PAUSE_MS && start === last.caret && end === start;
    if (!goesOn) this.#past = [...this.#past.slice(1 - MAX_STEPS), before];
    this.#future = [];
    this.#last = group ? { group, time, caret: after.selection.end } : null;
  }

  undo(current: FieldState): FieldState | undefined {
    return this.#step(this.#past, this.#future, current);
  }

  redo(current: FieldState): FieldState | undefined {
    return this.#step(this.#future, this.#past, current);
  }

  #step(from: FieldState[], to: FieldState[], current: FieldState): FieldState | undefined {
    const state = from.pop();
    if (state) to.push(current);
    this.#last = null;
    return state;
  }
}
