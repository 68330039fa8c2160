interface Focusable {
  emit(event: 'focus', hasFocus: boolean): void;
}

/** Knows which window has the focus. In a headless browser every page reports the focus, so the latest report counts. */
export class Focus<Window extends Focusable> {
  holder: Window | null = null;

  /** Tells the windows whose focus changes. Returns false if nothing changes. */
  set(window: Window, hasFocus: boolean): boolean {
    const before = this.holder;
    if (hasFocus === (before === window)) return false;
    this.holder = hasFocus ? window : null;
    before?.emit('focus', false);
    this.holder?.emit('focus', true);
    return true;
  }
}
