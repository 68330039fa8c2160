/** Up to this many pixels from the end, the view counts as being at the end. */
const END_DISTANCE = 20;
/**
 * A reader who scrolls down to the end as it was this long ago has reached the end, because new text may arrive during
 * the scrolling.
 */
const RECENT_MS = 500;
/** At most this many new pixels count for that, because they may also be earlier turns that were added above. */
const MAX_GROWTH = 300;
/** Up to this many pixels from the top, `onNearTop` is called so that earlier content can be loaded. */
const TOP_DISTANCE = 100;
/**
 * For this long after opening, the view jumps to its goal instead of scrolling smoothly, because fonts, pictures and
 * highlighted code still change sizes.
 */
const SETTLE_MS = 500;
/** In this time, the smooth scrolling covers about two thirds of the remaining distance. */
const GLIDE_MS = 70;
/** After a longer frame, the smooth scrolling continues as after this time. Otherwise, it would jump. */
const MAX_FRAME_MS = 35;
/**
 * The smooth scrolling pauses for this long after the reader scrolls up. Without the pause, it would undo the reader's
 * small steps.
 */
const PULL_MS = 150;
/** The time that a part of the content needs to open or close after a click. */
const TOGGLE_MS = 400;
/** When the content gets shorter, at least this many pixels of it stay in view. */
const MIN_VISIBLE = 100;
/** Marks a view that does not follow its goal, because the reader has scrolled. */
export const SCROLLED_AWAY = 'data-scrolled-away';

/**
 * Keeps a view scrolled to its goal until the reader scrolls away. The goal is the end of the content. A subclass can
 * choose another one.
 *
 * When content gets shorter, even for less than a frame, the browser may scroll the view up. That event looks the same
 * as the reader's own scrolling. So an invisible element, the floor, keeps the content long enough for the current
 * position. Then only the reader can scroll the view up.
 */
export class ScrollFollower {
  protected readonly viewport: HTMLElement;
  protected readonly content: HTMLElement;
  /**
   * The scroll position that the view follows. `Infinity` is the end of the content, wherever that is. Undefined while
   * the reader is somewhere else.
   */
  protected goal: number | undefined = Infinity;
  readonly #onNearTop?: () => void;
  readonly #floor = document.createElement('div');
  protected readonly listeners = new AbortController();
  readonly #sizes = new ResizeObserver((entries) => this.#resized(entries));
  /** The element that is being read and the part of the content around it, with their distances from its top. */
  #read?: { text: Element; top: number; part: Element; bottom: number };
  #height = 0;
  /** How much longer the content has become in the last `RECENT_MS`. */
  #recentGrowth = 0;
  /** When the reader may last have scrolled down, with the wheel, a key or a finger. The browser itself scrolls too. */
  #inputAt = -RECENT_MS;
  /** The width of the view and the height of the window. */
  #layout = '';
  #lastPlace = 0;
  #lastZoom = 0;
  #settledAt = 0;
  #pulledAt = 0;
  #toggledAt = -TOGGLE_MS;
  /** The line with which the reader has opened a part of the content, and the goal that the view followed until then. */
  #opened?: { line: Element; goal: number };
  #glide = 0;

  constructor(viewport: HTMLElement, content: HTMLElement, onNearTop?: () => void) {
    this.viewport = viewport;
    this.content = content;
    this.#onNearTop = onNearTop;
  }

  /** Opens the view at its goal. */
  start(): void {
    this.#floor.style.cssText =
      'position: absolute; width: 1px; height: 100%; visibility: hidden; overflow-anchor: none';
    this.viewport.style.position = 'relative';
    this.viewport.append(this.#floor);
    const options = { signal: this.listeners.signal, passive: true };
    this.viewport.addEventListener('scroll', () => this.#scrolled(), options);
    this.viewport.addEventListener('click', (event) => this.#clicked(event), options);
    const noticeInput = () => (this.#inputAt = performance.now());
    const noticeWheel = ({ deltaY }: WheelEvent) => (this.#inputAt = deltaY < 0 ? -RECENT_MS : performance.now());
    this.viewport.addEventListener('wheel', noticeWheel, options);
    this.viewport.addEventListener('touchmove', noticeInput, options);
    // The keys also scroll a view that does not have the focus, if the reader has clicked on its text.
    const noticeKey = ({ target }: Event) => {
      const isTyping = target instanceof Element && target.matches(':read-write');
      if (!isTyping) noticeInput();
    };
    document.addEventListener('keydown', noticeKey, options);
    this.#sizes.observe(this.viewport);
    this.#sizes.observe(this.content);
    this.#settledAt = performance.now() + SETTLE_MS;
    // The observer calls `#resized` before the next paint, and this function then moves the view to its goal.
    this.#setGoal(this.goal);
  }

  dispose(): void {
    this.listeners.abort();
    this.#sizes.disconnect();
    cancelAnimationFrame(this.#glide);
    this.#floor.remove();
    this.viewport.style.position = '';
    this.viewport.style.overflowAnchor = '';
  }

  /** Scrolls to the end and keeps following it. */
  follow(): void {
    this.#setGoal(Infinity);
    this.#glideToGoal();
  }

  /** Stops following until the reader scrolls to the end. */
  release(): void {
    this.#setGoal(undefined);
  }

  /** Scrolls at once to a place where the reader has been before, and stays there. */
  returnTo(top: number): void {
    this.release();
    this.#moveTo(top);
  }

  /** Chooses the goal again before the next paint. Call this after a change that affects no size. */
  checkGoal(): void {
    this.#sizes.unobserve(this.content);
    this.#sizes.observe(this.content);
  }

  /** Returns the element that keeps its place in the window when something above it becomes longer or shorter. */
  protected findText(): Element | null | undefined {
    const cards = this.content.getElementsByTagName('article');
    return cards[cards.length - 1];
  }

  /** Returns the next goal. Called after each change of a size while the view follows its goal. */
  protected chooseGoal(goal: number): number | undefined {
    return goal;
  }

  /** The last possible scroll position. */
  protected get end(): number {
    return this.viewport.scrollHeight - this.viewport.clientHeight;
  }

  #scrolled(): void {
    this.#noticeMove();
    if (this.viewport.scrollTop < TOP_DISTANCE) this.#onNearTop?.();
  }

  /**
   * When the reader opens or closes a part of the content, the clicked line keeps its place. A part that is opened above
   * the text would be pushed out of view while the text grows. So the view follows its goal again only when the reader
   * closes this part or scrolls to the end.
   */
  #clicked({ target }: MouseEvent): void {
    const line = target instanceof Element && target.closest('[aria-expanded]:not([aria-haspopup])');
    if (!line) return;
    this.#toggledAt = performance.now();
    cancelAnimationFrame(this.#glide);
    this.#glide = 0;
    const isAboveText = this.#read && line.compareDocumentPosition(this.#read.text) & Node.DOCUMENT_POSITION_FOLLOWING;
    if (line === this.#opened?.line) {
      this.#setGoal(this.#opened.goal);
    } else if (this.goal !== undefined && isAboveText && line.ariaExpanded === 'false') {
      const { goal } = this;
      this.release();
      this.#opened = { line, goal };
    }
  }

  // The view stops following only if the reader scrolls. The distance to the end cannot decide this, because new content
  // increases the distance too.
  #noticeMove(): void {
    // A change of the zoom also changes the scroll position.
    const way = devicePixelRatio === this.#lastZoom ? this.#place - this.#lastPlace : 0;
    this.#noticeGrowth();
    if (way !== 0) {
      const distance = this.end - this.viewport.scrollTop;
      const isDownwards = way > 0 && performance.now() - this.#inputAt < RECENT_MS;
      const growth = isDownwards ? Math.min(this.#recentGrowth, MAX_GROWTH) : 0;
      if (way < 0 && distance > 1) this.#pulledAt = performance.now();
      if (distance < END_DISTANCE + growth) {
        this.#setGoal(Infinity);
      } else if (way < 0 || this.goal !== Infinity) {
        this.release();
        this.viewport.setAttribute(SCROLLED_AWAY, '');
      }
    }
    this.#keepPlace();
  }

  /** The scroll position in physical pixels, because the browser rounds to them. */
  get #place(): number {
    return Math.round(this.viewport.scrollTop * devicePixelRatio);
  }

  #keepPlace(): void {
    this.#lastPlace = this.#place;
    this.#lastZoom = devicePixelRatio;
    this.#moveFloor(this.viewport.scrollTop);
  }

  #moveFloor(top: number): void {
    const { goal = 0 } = this;
    this.#floor.style.top = `${Math.ceil(Math.max(0, top, goal === Infinity ? 0 : goal))}px`;
  }

  #resized(entries: ResizeObserverEntry[]): void {
    const { clientWidth, clientHeight, scrollTop } = this.viewport;
    const layout = `${clientWidth} ${window.innerHeight}`;
    const isSettled = layout === this.#layout && performance.now() >= this.#settledAt;
    this.#layout = layout;
    // When the content gets shorter, the text keeps its place, and the next text fills the empty space below it. After a
    // change of the window, the browser scrolls the view up to the end of the content.
    const visible = isSettled ? MIN_VISIBLE : clientHeight;
    this.#moveFloor(Math.min(scrollTop, this.content.offsetHeight - visible));
    const wasFollowing = this.goal !== undefined;
    this.#noticeMove();
    const shiftOfText = this.#shiftOfText();
    // If the view did not follow its goal, the browser has already kept the text in place.
    const shift = wasFollowing ? shiftOfText : 0;
    if (this.goal === undefined || performance.now() - this.#toggledAt < TOGGLE_MS) return;
    const hasViewportChanged = entries.some(({ target }) => target === this.viewport);
    const isAtOnce = !isSettled || (hasViewportChanged && this.goal === Infinity);
    this.goal += shift;
    // Something above the text was added or removed. Scrolls by its height at once, so that the text does not move.
    if (shift !== 0 && !isAtOnce) {
      const top = scrollTop + shift;
      this.#moveFloor(top); // because the content may be too short for this position
      this.#moveTo(top);
    }
    const goal = this.chooseGoal(this.goal);
    this.#setGoal(goal);
    if (goal !== undefined && isAtOnce) this.#moveTo(goal);
    else this.#glideToGoal();
  }

  #noticeGrowth(): void {
    const growth = this.content.offsetHeight - this.#height;
    this.#height += growth;
    if (growth <= 0) return;
    this.#recentGrowth += growth;
    setTimeout(() => (this.#recentGrowth -= growth), RECENT_MS);
  }

  /**
   * Returns by how much the text was moved down since the last call, for example by a new row above it. If the text has
   * left the view at its top, the content below it counts instead.
   */
  #shiftOfText(): number {
    const { top: start } = this.content.getBoundingClientRect();
    const topOf = (text: Element) => text.getBoundingClientRect().top - start;
    const bottomOf = (part: Element) => part.getBoundingClientRect().bottom - start;

    const before = this.#read;
    const text = this.findText();
    const part = text && [...this.content.children].findLast((child) => child.contains(text));
    this.#read = part ? { text, top: topOf(text), part, bottom: bottomOf(part) } : undefined;
    if (!before) return 0;
    const hasLeftView = start + before.bottom <= this.viewport.getBoundingClientRect().top;
    if (hasLeftView) return bottomOf(before.part) - before.bottom;
    return before.text.isConnected ? topOf(before.text) - before.top : 0;
  }

  #glideToGoal(): void {
    if (this.#glide || this.goal === undefined) return;
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return this.#moveTo(this.goal);
    let before = performance.now();
    const step = () => {
      this.#glide = 0;
      this.#noticeMove();
      if (this.goal === undefined) return;
      const distance = Math.min(this.goal, this.end) - this.viewport.scrollTop;
      const now = performance.now();
      if (now - this.#pulledAt > PULL_MS) {
        if (distance <= 2) return this.#moveTo(this.goal);
        const elapsed = Math.min(now - before, MAX_FRAME_MS);
        this.#moveTo(this.viewport.scrollTop + Math.max(2, distance * (1 - Math.exp(-elapsed / GLIDE_MS))));
      }
      before = now;
      this.#glide = requestAnimationFrame(step);
    };
    this.#glide = requestAnimationFrame(step);
  }

  #moveTo(top: number): void {
    this.viewport.scrollTop = Math.min(top, this.end); // The browser would take `Infinity` for 0.
    this.#keepPlace();
  }

  #setGoal(goal: number | undefined): void {
    this.goal = goal;
    this.#opened = undefined;
    if (goal !== undefined) this.viewport.removeAttribute(SCROLLED_AWAY);
    // Scroll anchoring keeps the text in place while somebody reads it. It is off while the view follows its goal,
    // because its corrections would look like scrolling by the reader.
    this.viewport.style.overflowAnchor = goal === undefined ? 'auto' : 'none';
  }
}
