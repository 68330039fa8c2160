import type { WindowChange, WindowReport } from '../browser/helper-extension.ts';
import type { Bounds, Size, WindowOptions, WindowState } from '../types.ts';
import type { AskWindow, BrowserWindow } from './browser-window.ts';

const sizeWithoutWish: Size = { width: 1200, height: 800 };
/** In milliseconds. A window counts as at rest when it has not been moved or resized for this long. */
const restAfter = 150;

/**
 * Stores the latest place, size and state of a window, so that other code can read them without waiting for the
 * browser.
 */
export class Placement {
  readonly #ask: AskWindow;
  readonly #minimumSize: Size;
  #bounds: Partial<Bounds> & Size;
  #normalBounds: Partial<Bounds> & Size;
  #state: WindowState = 'normal';
  #stateBeforeMinimizing: Exclude<WindowState, 'minimized'> = 'normal';
  #tooSmall: Size | null = null;
  #restTimer: NodeJS.Timeout | undefined;

  constructor({ bounds = sizeWithoutWish, minimumSize = { width: 0, height: 0 } }: WindowOptions, ask: AskWindow) {
    this.#ask = ask;
    this.#minimumSize = minimumSize;
    this.#bounds = { ...bounds, ...atLeast(minimumSize, bounds) };
    this.#normalBounds = this.#bounds;
  }

  get bounds(): Bounds {
    return { x: 0, y: 0, ...this.#bounds };
  }

  /**
   * The place that the window has when it is neither minimised nor maximised. If coordinates are absent, the browser
   * chooses them.
   */
  get normalBounds(): Partial<Bounds> & Size {
    return this.#normalBounds;
  }

  get state(): WindowState {
    return this.#state;
  }

  get stateBeforeMinimizing(): Exclude<WindowState, 'minimized'> {
    return this.#stateBeforeMinimizing;
  }

  change(change: WindowChange): void {
    this.#ask(async (window) => this.note(await window.change(change)));
  }

  /**
   * Stores a report from the browser. Reports during a move can arrive in the wrong order, so `#onRest` asks for the
   * final place.
   */
  note(report: WindowReport): void {
    this.#setFrom(report);
    clearTimeout(this.#restTimer);
    this.#restTimer = setTimeout(() => this.#ask((window) => this.#onRest(window)), restAfter);
  }

  /** Stops the timer that would ask for the final place. */
  stop(): void {
    clearTimeout(this.#restTimer);
  }

  #setFrom({ left, top, width, height, state }: WindowReport): void {
    this.#bounds = { x: left, y: top, width, height };
    this.#state = state;
  }

  async #onRest(window: BrowserWindow): Promise<void> {
    const report = await window.look();
    this.#setFrom(report);
    if (report.state !== 'minimized') this.#stateBeforeMinimizing = report.state;
    if (report.state !== 'normal') return;
    this.#normalBounds = this.#bounds;

    // The browser does not support a minimum size, so this code enlarges a window that is too small. It tries this only
    // once for a size, because some desktops do not allow it.
    const wasTried = isSameSize(this.#tooSmall, this.#bounds);
    const allowed = atLeast(this.#minimumSize, this.#bounds);
    this.#tooSmall = isSameSize(allowed, this.#bounds) ? null : this.#bounds;
    if (this.#tooSmall && !wasTried) this.change(allowed);
  }
}

function isSameSize(a: Size | null, b: Size): boolean {
  return a?.width === b.width && a.height === b.height;
}

function atLeast(minimum: Size, { width, height }: Size): Size {
  return { width: Math.max(minimum.width, width), height: Math.max(minimum.height, height) };
}
