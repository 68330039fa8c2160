/** Closer to the end than this, the reader is at the end. */
const END_DISTANCE = 20;
/** Closer to the top than this, the reader wants what came before. */
const TOP_DISTANCE = 100;
/** What has just been opened still finds its size: fonts, pictures, highlighted code. */
const SETTLE_MS = 500;
/** In this time a glide covers about two thirds of its way. */
const GLIDE_MS = 70;
/** So long after a step of the reader upwards, a glide waits for the next one. It would outrun small steps. */
const PULL_MS = 150;

/**
 * Keeps a view at the end of its content, until the reader scrolls away.
 *
 * A browser moves a view up when its content has become too short for its place, even if that lasts for less than a
 * frame. Nothing tells this from the reader's own move. So an invisible floor under the view keeps the content long
 * enough: while it lies there, only the reader can move the view.
 */
export class ScrollFollower {
  readonly #viewport: HTMLElement;
  readonly #content: HTMLElement;
  readonly #onNearTop?: () => void;
  readonly #floor = document.createElement('div');
  readonly #listeners = new AbortController();
  readonly #sizes = new ResizeObserver((entries) => this.#resized(entries));
  #isFollowing = true;
  #lastPlace = 0;
  #settledAt = 0;
  #pulledAt = 0;
  #glide = 0;

  constructor(viewport: HTMLElement, content: HTMLElement, onNearTop?: () => void) {
    this.#viewport = viewport;
    this.#content = content;
    this.#onNearTop = onNearTop;
  }

  /** Opens the view at its end. */
  start(): void {
    this.#floor.style.cssText =
      'position: absolute; width: 1px; height: 100%; visibility: hidden; overflow-anchor: none';
    this.#viewport.style.position = 'relative';
    this.#viewport.append(this.#floor);
    this.#viewport.addEventListener('scroll', () => this.#scrolled(), { signal: this.#listeners.signal });
    this.#sizes.observe(this.#viewport);
    this.#sizes.observe(this.#content);
    this.#settledAt = performance.now() + SETTLE_MS;
    this.#setFollowing(true);
    this.#moveTo(this.#viewport.scrollHeight);
  }

  dispose(): void {
    this.#listeners.abort();
    this.#sizes.disconnect();
    cancelAnimationFrame(this.#glide);
    this.#floor.remove();
    this.#viewport.style.position = '';
    this.#viewport.style.overflowAnchor = '';
  }

  /** Goes to the end, and stays with it. */
  follow(): void {
    this.#setFollowing(true);
    this.#glideToEnd();
  }

  /** Somebody else is about to move the view. */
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

  // Only a move upwards leaves the end: content that grows and a glide on its way are far from it too.
  #noticeMove(): void {
    const way = this.#place - this.#lastPlace;
    const distance = this.#distance;
    if (way < 0 && distance > 1) this.#pulledAt = performance.now();
    if (way !== 0 && distance < END_DISTANCE) this.#setFollowing(true);
    else if (way < 0) this.#setFollowing(false);
    this.#keepPlace();
  }

  /** In the screen's own pixels, which a zoom leaves as they are. */
  get #place(): number {
    return Math.round(this.#viewport.scrollTop * devicePixelRatio);
  }

  #keepPlace(): void {
    this.#lastPlace = this.#place;
    this.#floor.style.top = `${Math.ceil(this.#viewport.scrollTop)}px`;
  }

  #resized(entries: ResizeObserverEntry[]): void {
    // The content has found its size: where it is shorter now, the view comes to stand at its end.
    this.#floor.style.top = '0';
    this.#noticeMove();
    if (!this.#isFollowing) return;
    const hasViewportChanged = entries.some(({ target }) => target === this.#viewport);
    if (hasViewportChanged || performance.now() < this.#settledAt) this.#moveTo(this.#viewport.scrollHeight);
    else this.#glideToEnd();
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
        this.#moveTo(this.#viewport.scrollTop + Math.max(2, distance * (1 - Math.exp((before - now) / GLIDE_MS))));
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
    // The browser holds still what is being read. At the end, its corrections would pass for the reader's moves.
    this.#viewport.style.overflowAnchor = isFollowing ? 'none' : 'auto';
  }
}
