interface Focusable {
  emit(event: 'focus', hasFocus: boolean): void;
}

/** Which window has the focus. Headless, every page believes that it has: there the last one to get it counts. */
export class Focus<Window extends Focusable> {
  holder: Window | null = null;

  /** Tells the windows concerned; false when it was so already. */
  set(window: Window, hasFocus: boolean): boolean {
    const before = this.holder;
    if (hasFocus === (before === window)) return false;
    this.holder = hasFocus ? window : null;
    before?.emit('focus', false);
    this.holder?.emit('focus', true);
    return true;
  }
}
