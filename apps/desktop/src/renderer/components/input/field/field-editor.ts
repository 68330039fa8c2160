import type { MentionMatch } from '@zorva-agent/shared/mentions';
import {
  readChips,
  readMovingEnd,
  readSelection,
  readValue,
  withoutGuards,
  writeContent,
  writeMovingEnd,
  writeSelection,
} from './content.ts';
import type { ChipSlot } from './content.ts';
import { EditHistory } from './edit-history.ts';
import { caretIn, replaceSpan, stateAt, toPieces, typedSince, type FieldState, type Span } from './pieces.ts';

/** A change that the user has made to the text. */
export interface Edit {
  value: string;
  previous: string;
  caret: number;
  /** The new text, if the user typed it without an input method. */
  typed?: string;
  /** Set for an undo or a redo, because automatic corrections must not change its result. */
  isFromHistory?: boolean;
}

interface FieldHost {
  findMentions(value: string): MentionMatch[];
  /** Receives each new value, except the values that the caller itself has set with `show`. */
  onChange(value: string): void;
  onEdit(edit: Edit): void;
  onChips(slots: ChipSlot[]): void;
  /** Receives the text with the unfinished word, and the caret after it. Receives null when the word is finished. */
  onComposing(composed: FieldState | null): void;
}

/**
 * Keeps an editable element and a plain text in sync. The browser handles the typing. This class rebuilds the content
 * of the element only if the text comes from outside the field, or if its mentions have changed. It never does this
 * during a composition, because the browser would then end the composition without sending an event.
 */
export class FieldEditor {
  readonly #root: HTMLElement;
  readonly #host: FieldHost;
  readonly #history = new EditHistory();
  readonly #listeners = new AbortController();
  #state: FieldState;
  /** "committed" means that the composition has ended, and that its text is read in the next frame. */
  #phase: 'idle' | 'composing' | 'committed' = 'idle';
  /** A value that came from outside the field during a composition. It is shown when the composition has ended. */
  #waiting: string | null = null;

  constructor(root: HTMLElement, state: FieldState, host: FieldHost) {
    this.#root = root;
    this.#state = state;
    this.#host = host;
  }

  get value(): string {
    return this.#state.value;
  }

  /** The current selection. If the field does not have the focus, this is its last selection. */
  get selection(): Span {
    return readSelection(this.#root, this.value.length) ?? this.#state.selection;
  }

  get isComposing(): boolean {
    return this.#phase === 'composing';
  }

  get #hasFocus(): boolean {
    return document.activeElement === this.#root;
  }

  start(): void {
    const root = this.#root;
    const options = { signal: this.#listeners.signal };
    root.addEventListener('beforeinput', (event) => this.#prepare(event), options);
    root.addEventListener('input', (event) => this.#takeInput(event), options);
    root.addEventListener('compositionstart', () => this.#startComposition(), options);
    root.addEventListener('compositionend', () => this.#endComposition(), options);
    root.addEventListener('blur', () => this.#settle(), options);
    root.addEventListener('mousedown', (event) => this.#pressChip(event), options);
    root.addEventListener('copy', (event) => this.#copy(event), options);
    root.addEventListener('cut', (event) => this.#copy(event) && this.insert(''), options);
    document.addEventListener('selectionchange', () => this.#followSelection(), options);
    this.#build();
  }

  dispose(): void {
    this.#settle();
    this.#listeners.abort();
  }

  focus(): void {
    if (this.#hasFocus) return;
    const { selection } = this.#state;
    this.#root.focus({ preventScroll: true });
    if (this.#hasFocus) writeSelection(this.#root, selection);
  }

  /** Shows a value that comes from outside the field, and updates the chips if the known mentions have changed. */
  show(value: string): void {
    if (this.#phase !== 'idle') {
      this.#waiting = value === this.value ? null : value;
    } else if (value === this.value) {
      if (this.#areChipsStale()) this.#set({ value, selection: this.selection });
    } else {
      const next = stateAt(value, caretIn(value, { value: this.value, selection: this.selection }));
      this.#history.record(this.#state, next);
      this.#set(next);
    }
  }

  /** Changes the text as one step in the undo history. */
  replace(next: FieldState): void {
    this.#history.record({ value: this.value, selection: this.selection }, next);
    this.#set(next);
    this.#host.onChange(next.value);
  }

  /** Inserts a text as if the user had typed it. */
  insert(text: string, span?: Span): void {
    if (this.isComposing) return;
    this.flush();
    const previous = this.value;
    const next = replaceSpan(previous, span ?? this.selection, withoutGuards(text).replace(/\r\n?/g, '\n'));
    this.replace(next);
    this.#host.onEdit({ value: next.value, previous, caret: next.selection.end });
  }

  /** Ends a composition of the input method. The unfinished word stays in the text. */
  finishWord(): void {
    if (this.isComposing) {
      this.#root.blur();
      this.focus();
    }
    this.flush();
  }

  /** Reads the word of a composition that has just ended. */
  flush(): void {
    if (this.#phase === 'committed') this.#settle();
  }

  travel(direction: 'undo' | 'redo'): void {
    this.flush();
    const previous = this.value;
    const next = this.#history[direction](this.#state);
    this.#set(next ?? this.#state);
    if (!next) return;
    this.#host.onChange(next.value);
    this.#host.onEdit({ value: next.value, previous, caret: next.selection.end, isFromHistory: true });
  }

  /**
   * Moves the caret over the chip or the line break beside it in one step. If `isSelecting` is true, it moves the end
   * of the selection instead. Returns false if there is neither a chip nor a line break.
   */
  stepOver(side: 'before' | 'after', isSelecting: boolean): boolean {
    const crossed = this.#unitBeside(side, isSelecting ? readMovingEnd(this.#root) : this.#caret);
    if (!crossed) return false;
    const target = side === 'before' ? crossed.start : crossed.end;
    if (isSelecting) writeMovingEnd(this.#root, target);
    else writeSelection(this.#root, { start: target, end: target });
    return true;
  }

  getCaretRect(): DOMRect | null {
    const selection = getSelection();
    return (this.#hasFocus && selection?.rangeCount && selection.getRangeAt(0).getClientRects()[0]) || null;
  }

  /** Scrolls to the caret, because the browser only does this after its own changes. */
  revealCaret(): void {
    const root = this.#root;
    if (!this.#hasFocus || root.scrollHeight <= root.clientHeight) return;
    const caret = this.getCaretRect();
    const { top, bottom } = root.getBoundingClientRect();
    if (this.selection.end === this.value.length) root.scrollTop = root.scrollHeight;
    else if (caret) root.scrollTop += Math.max(0, caret.bottom - bottom) - Math.max(0, top - caret.top);
  }

  #prepare(event: InputEvent): void {
    if (this.isComposing) return;
    this.flush();
    this.#state = { value: this.value, selection: this.selection };
    const { inputType } = event;
    if (inputType === 'historyUndo' || inputType === 'historyRedo') {
      event.preventDefault();
      return this.travel(inputType === 'historyUndo' ? 'undo' : 'redo');
    }
    // This class handles these keys itself, because the browser treats the invisible guard character beside a chip as a
    // letter. The browser would insert two line breaks, or delete only the guard character.
    if (inputType === 'insertLineBreak' || inputType === 'insertParagraph') {
      event.preventDefault();
      return this.insert('\n');
    }
    const isBackward = inputType === 'deleteContentBackward';
    if (!isBackward && inputType !== 'deleteContentForward') return;
    const deleted = this.#unitBeside(isBackward ? 'before' : 'after', this.#caret);
    if (!deleted) return;
    event.preventDefault();
    this.insert('', deleted);
  }

  #takeInput(event: Event): void {
    if (this.isComposing) return this.#host.onComposing(this.#readComposed());
    if (this.#phase !== 'idle' || !(event instanceof InputEvent)) return;
    const { inputType, data } = event;
    // An undo from the app menu has no "beforeinput" event, so it is handled here.
    if (inputType.startsWith('history')) return this.travel(inputType === 'historyUndo' ? 'undo' : 'redo');
    this.#read(inputType, (inputType === 'insertText' && data) || undefined);
  }

  #startComposition(): void {
    if (this.#phase === 'idle') this.#state = { value: this.value, selection: this.selection };
    this.#phase = 'composing';
    this.#host.onComposing(this.#readComposed());
  }

  /**
   * Waits for the next frame, because the user may start the next word at once. A change of the content would interrupt
   * that word.
   */
  #endComposition(): void {
    if (!this.isComposing) return;
    this.#phase = 'committed';
    requestAnimationFrame(() => this.flush());
  }

  #settle(): void {
    if (this.#phase === 'idle') return;
    const waiting = this.#waiting;
    const before = this.#state;
    this.#phase = 'idle';
    this.#waiting = null;
    this.#host.onComposing(null);
    this.#read();
    if (waiting === null) return;
    const caret = caretIn(waiting, before);
    this.replace(replaceSpan(waiting, { start: caret, end: caret }, typedSince(before, this.value)));
  }

  /**
   * Returns the text with the caret after the unfinished word. While the user chooses the word, the real caret may be
   * anywhere in it.
   */
  #readComposed(): FieldState {
    const value = readValue(this.#root);
    return stateAt(value, this.#caretBeforeTail(value));
  }

  /**
   * Returns the position of the caret. Typing does not change the text after the caret, so the position is calculated
   * from the length of that text.
   */
  #caretBeforeTail(value: string): number {
    return Math.max(0, value.length - (this.value.length - this.#state.selection.end));
  }

  #read(group?: string, typed?: string): void {
    const before = this.#state;
    const value = readValue(this.#root);
    // A field without the focus may have no selection. The position of the caret is then calculated from the length of
    // the text after it.
    const selection =
      (this.#hasFocus && readSelection(this.#root, value.length)) ||
      stateAt(value, this.#caretBeforeTail(value)).selection;
    this.#state = { value, selection };
    if (this.#areChipsStale()) this.#set(this.#state);
    if (value === before.value) return;
    this.#history.record(before, this.#state, group);
    this.#host.onChange(value);
    this.#host.onEdit({ value, previous: before.value, caret: selection.end, typed });
  }

  #set(state: FieldState): void {
    this.#state = state;
    this.#build();
    if (this.#hasFocus) writeSelection(this.#root, state.selection);
  }

  #build(): void {
    this.#host.onChips(writeContent(this.#root, this.#pieces()));
  }

  #pieces(): (string | MentionMatch)[] {
    return toPieces(this.value, this.#host.findMentions(this.value));
  }

  #areChipsStale(): boolean {
    const wanted = this.#pieces().filter((piece) => typeof piece !== 'string');
    const shown = readChips(this.#root);
    return wanted.length !== shown.length || wanted.some(({ fullMatch }, index) => fullMatch !== shown[index]?.text);
  }

  /** Null while a text is selected. */
  get #caret(): number | null {
    const { start, end } = this.selection;
    return start === end ? start : null;
  }

  /** Returns the chip or the line break directly before or after the position. */
  #unitBeside(side: 'before' | 'after', position: number | null): Span | undefined {
    if (position === null) return undefined;
    const start = side === 'before' ? position - 1 : position;
    if (this.value[start] === '\n') return { start, end: start + 1 };
    return readChips(this.#root).find((chip) => (side === 'before' ? chip.end : chip.start) === position);
  }

  /** Puts the caret after a clicked chip. The browser would put it into the chip's label, where keys have no effect. */
  #pressChip(event: MouseEvent): void {
    const chip = readChips(this.#root).find(({ element }) => event.composedPath().includes(element));
    if (!chip || event.button !== 0 || event.shiftKey || this.isComposing) return;
    event.preventDefault();
    this.focus();
    writeSelection(this.#root, { start: chip.end, end: chip.end });
  }

  /**
   * Copies the selected part of the value, because the browser would copy the labels of chips. Returns false if nothing
   * is selected.
   */
  #copy(event: ClipboardEvent): boolean {
    this.flush();
    const { start, end } = this.selection;
    if (start === end) return false;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', this.value.slice(start, end));
    return true;
  }

  #followSelection(): void {
    if (this.#phase !== 'idle') return;
    const selection = readSelection(this.#root, this.value.length);
    if (selection && this.#hasFocus) this.#state = { value: this.value, selection };
    for (const { element, start, end } of readChips(this.#root)) {
      element.toggleAttribute('data-selected', selection !== null && selection.start < end && selection.end > start);
    }
  }
}
