/** Up to this many pixels from the end, the view counts as being at the end. */
const END_DISTANCE = 20;
/** Up to this many pixels from the top, `onNearTop` is called so that earlier content can be loaded. */
const TOP_DISTANCE = 100;
/**
 * For this long after opening, the view jumps to the end instead of scrolling smoothly, because fonts, pictures and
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

/**
 * Keeps a view scrolled to the end of its content until the reader scrolls away.
 *
 * When content gets shorter, even for less than a frame, the browser may scroll the view up. That event looks the same
 * as the reader's own scrolling. So an invisible element, the floor, keeps the content long enough for the current
 * position. Then only the reader can scroll the view up.
 */
export class ScrollFollower {
  readonly #viewport: HTMLElement;
  readonly #content: HTMLElement;
  readonly #onNearTop?: () => void;
  readonly #floor = document.createElement('div');
  readonly #listeners = new AbortController();
  readonly #sizes = new ResizeObserver((entries) => this.#resized(entries));
  readonly #cards: HTMLCollectionOf<HTMLElement>;
  /** `top` is its distance from the top of the content. */
  #lastCard: { element?: HTMLElement; top: number } = { top: 0 };
  /** The width of the view and the height of the window. */
  #layout = '';
  #isFollowing = true;
  #lastPlace = 0;
  #lastZoom = 0;
  #settledAt = 0;
  #pulledAt = 0;
  #toggledAt = -TOGGLE_MS;
  #glide = 0;

  constructor(viewport: HTMLElement, content: HTMLElement, onNearTop?: () => void) {
    this.#viewport = viewport;
    this.#content = content;
    this.#cards = content.getElementsByTagName('article');
    this.#onNearTop = onNearTop;
  }

  /** Opens the view at its end. */
  start(): void {
    this.#floor.style.cssText =
      'position: absolute; width: 1px; height: 100%; visibility: hidden; overflow-anchor: none';
    this.#viewport.style.position = 'relative';
    this.#viewport.append(this.#floor);
    this.#viewport.addEventListener('scroll', () => this.#scrolled(), { signal: this.#listeners.signal });
    this.#viewport.addEventListener('click', (event) => this.#clicked(event), { signal: this.#listeners.signal });
    this.#sizes.observe(this.#viewport);
    this.#sizes.observe(this.#content);
    this.#settledAt = performance.now() + SETTLE_MS;
    // The observer calls `#resized` before the next paint, and this function then moves the view to the end.
    this.#setFollowing(true);
  }

  dispose(): void {
    this.#listeners.abort();
    this.#sizes.disconnect();
    cancelAnimationFrame(this.#glide);
    this.#floor.remove();
    this.#viewport.style.position = '';
    this.#viewport.style.overflowAnchor = '';
  }

  /** Scrolls to the end and keeps following it. */
  follow(): void {
    this.#setFollowing(true);
    this.#glideToEnd();
  }

  /** Stops following, because the caller is about to scroll the view itself. */
  release(): void {
    this.#setFollowing(false);
  }

  get #distance(): number {
    const { scrollHeight, scrollTop, clientHeight } = this.#viewport;
    return scrollHeight - scrollTop - clientHeight;
  }

  #scrolled(): void {
    this.#noticeMove();
    if (this.#viewport.scrollTop < TOP_DISTANCE) this.#onNearTop?.();
  }

  /**
   * When the reader opens or closes a part of the content, the clicked line keeps its place. The view follows the end
   * again when the next content arrives.
   */
  #clicked({ target }: MouseEvent): void {
    if (!(target instanceof Element && target.closest('[aria-expanded]'))) return;
    this.#toggledAt = performance.now();
    cancelAnimationFrame(this.#glide);
    this.#glide = 0;
  }

  // The view stops following the end only if the reader scrolls up. The distance to the end cannot decide this, because
  // new content increases the distance too.
  #noticeMove(): void {
    // A change of the zoom also changes the scroll position.
    const way = devicePixelRatio === this.#lastZoom ? this.#place - this.#lastPlace : 0;
    const distance = this.#distance;
    if (way < 0 && distance > 1) this.#pulledAt = performance.now();
    if (way !== 0 && distance < END_DISTANCE) this.#setFollowing(true);
    else if (way < 0) this.#setFollowing(false);
    this.#keepPlace();
  }

  /** The scroll position in physical pixels, because the browser rounds to them. */
  get #place(): number {
    return Math.round(this.#viewport.scrollTop * devicePixelRatio);
  }

  #keepPlace(): void {
    this.#lastPlace = this.#place;
    this.#lastZoom = devicePixelRatio;
    this.#moveFloor(this.#viewport.scrollTop);
  }

  #moveFloor(top: number): void {
    this.#floor.style.top = `${Math.max(0, Math.ceil(top))}px`;
  }

  #resized(entries: ResizeObserverEntry[]): void {
    const { clientWidth, clientHeight, scrollTop } = this.#viewport;
    const layout = `${clientWidth} ${window.innerHeight}`;
    const isSettled = layout === this.#layout && performance.now() >= this.#settledAt;
    this.#layout = layout;
    // When the content gets shorter, the text keeps its place, and the next text fills the empty space below it. After a
    // change of the window, the browser scrolls the view up to the end of the content.
    const visible = isSettled ? MIN_VISIBLE : clientHeight;
    this.#moveFloor(Math.min(scrollTop, this.#content.offsetHeight - visible));
    this.#noticeMove();
    const growth = this.#growthAboveText();
    if (!this.#isFollowing || performance.now() - this.#toggledAt < TOGGLE_MS) return;
    const hasViewportChanged = entries.some(({ target }) => target === this.#viewport);
    if (hasViewportChanged || !isSettled) return this.#moveTo(this.#viewport.scrollHeight);
    // A row above the last card was added or removed. Scrolls by its height at once, so that the card does not move.
    if (growth !== 0) {
      const top = this.#viewport.scrollTop + growth;
      this.#moveFloor(top); // because the content may be too short for this position
      this.#moveTo(top);
    }
    this.#glideToEnd();
  }

  /** Returns by how much the last card was moved down since the last call, for example by a new row above it. */
  #growthAboveText(): number {
    const before = this.#lastCard;
    const element = this.#cards[this.#cards.length - 1];
    const top = element ? element.getBoundingClientRect().top - this.#content.getBoundingClientRect().top : 0;
    this.#lastCard = { element, top };
    return element === before.element ? top - before.top : 0;
  }

  #glideToEnd(): void {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return this.#moveTo(this.#viewport.scrollHeight);
    if (this.#glide) return;
    let before = performance.now();
    const step = () => {
      this.#glide = 0;
      this.#noticeMove();
      if (!this.#isFollowing) return;
      const distance = this.#distance;
      const now = performance.now();
      if (now - this.#pulledAt > PULL_MS) {
        if (distance <= 2) return this.#moveTo(this.#viewport.scrollHeight);
        const elapsed = Math.min(now - before, MAX_FRAME_MS);
        this.#moveTo(this.#viewport.scrollTop + Math.max(2, distance * (1 - Math.exp(-elapsed / GLIDE_MS))));
      }
      before = now;
      this.#glide = requestAnimationFrame(step);
    };
    this.#glide = requestAnimationFrame(step);
  }

  #moveTo(top: number): void {
    this.#viewport.scrollTop = top;
    this.#keepPlace();
  }

  #setFollowing(isFollowing: boolean): void {
    this.#isFollowing = isFollowing;
    // Scroll anchoring keeps the text in place while somebody reads it. It is off while the view follows the end,
    // because its corrections would look like scrolling by the reader.
    this.#viewport.style.overflowAnchor = isFollowing ? 'none' : 'auto';
  }
}
