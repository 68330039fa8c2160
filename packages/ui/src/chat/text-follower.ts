import { SCROLLED_AWAY, ScrollFollower } from './scroll-follower.ts';

/** A new text that does not fit waits below the view until it has this height, or is complete. */
const MIN_HEIGHT = 100;

/**
 * Lets somebody read texts that stand one below the other and arrive one after the other. When they no longer fit into
 * the view, it scrolls once to the start of the last one. After the reader has scrolled or selected something, it stands
 * still until the reader scrolls to the end. From then on, it follows the end. It also waits while the reader has
 * scrolled the conversation around it, perhaps to read the text that is in the view.
 *
 * The children of the content are the texts. `aria-busy` marks the one that is still arriving.
 */
export class TextFollower extends ScrollFollower {
  protected override goal: number | undefined = 0;
  #isWaiting = false;

  /** Who moves the view: the follower, until the reader scrolls or selects something. */
  get state(): 'turning pages' | 'at the end' | 'left alone' {
    if (this.goal === undefined) return 'left alone';
    return this.goal === Infinity ? 'at the end' : 'turning pages';
  }

  override start(): void {
    super.start();
    const options = { signal: this.listeners.signal, passive: true, capture: true };
    document.addEventListener('scroll', () => this.#isWaiting && this.checkGoal(), options);
  }

  protected override findText(): Element | null | undefined {
    const text = this.content.lastElementChild;
    return this.goal === Infinity ? text?.querySelector('.markdown > :last-child') : text;
  }

  protected override chooseGoal(goal: number): number | undefined {
    if (hasSelection(this.viewport)) return undefined;
    const text = this.content.lastElementChild;
    const { bottom } = this.viewport.getBoundingClientRect();
    this.#isWaiting = false;
    if (goal === Infinity || !text || text.getBoundingClientRect().bottom <= bottom) return goal;
    this.#isWaiting = this.viewport.closest(`[${SCROLLED_AWAY}]`) !== null;
    if (this.#isWaiting) return goal;
    const { height, top } = text.getBoundingClientRect();
    const start = top - this.content.getBoundingClientRect().top;
    if (text.ariaBusy !== 'true') return Math.min(start, this.end);
    return height < MIN_HEIGHT ? goal : start;
  }
}

export function hasSelection(element: HTMLElement): boolean {
  const selection = getSelection();
  return Boolean(selection && !selection.isCollapsed && selection.containsNode(element, true));
}
