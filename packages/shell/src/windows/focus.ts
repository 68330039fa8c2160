interface Focusable {
  emit(event: 'focus', hasFocus: boolean): void;
}

/**
 * Stores which window has the focus. In a headless browser every page reports that it has the focus, so the latest
 * report counts.
 */
export class Focus<Window extends Focusable> {
  holder: Window | null = null;

  /**
   * Stores a window's report, and emits `focus` in the windows that gain or lose the focus. Returns false if nothing
   * changes.
   */
  set(window: Window, hasFocus: boolean): boolean {
    const before = this.holder;
    if (hasFocus === (before === window)) return false;
    this.holder = hasFocus ? window : null;
    before?.emit('focus', false);
    this.holder?.emit('focus', true);
    return true;
  }
}
