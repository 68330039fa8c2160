import type { TextFollower } from './text-follower.ts';

/** What a turn's card remembers while its conversation is not shown. The host keeps this object. */
export interface CardMemory {
  place?: ReadingPlace;
}

/** The place in a card's texts where its reader was. */
type ReadingPlace =
  | 'end'
  | {
      /** The text at the top of the view. */
      textId: string;
      /** How far its start is above the top of the view. */
      distance: number;
    };

const MAX_HIDDEN_MS = 300;

/** Returns the reader's place. It is undefined if the reader has not moved the view. */
export function findPlace(view: HTMLElement, follower?: TextFollower): ReadingPlace | undefined {
  if (follower?.state === 'turning pages') return undefined;
  if (follower?.state === 'at the end') return 'end';
  const top = view.getBoundingClientRect().top;
  const text = textsIn(view).findLast((text) => topOf(text) <= top);
  return text?.dataset.text ? { textId: text.dataset.text, distance: top - topOf(text) } : undefined;
}

/**
 * Scrolls to the place as soon as the text is long enough, because a long text is drawn in steps. Until then, the view is
 * empty for a moment, so that the start of the text does not flash up.
 */
export function returnToPlace(
  place: ReadingPlace,
  view: HTMLElement,
  follower?: TextFollower,
): (() => void) | undefined {
  if (place === 'end') return void follower?.follow();
  const text = textsIn(view).find(({ dataset }) => dataset.text === place.textId);
  if (!text) return undefined;
  follower?.release();
  view.style.visibility = 'hidden';
  const show = () => (view.style.visibility = '');
  const timer = setTimeout(show, MAX_HIDDEN_MS);
  const stop = () => {
    sizes.disconnect();
    clearTimeout(timer);
    show();
  };
  const sizes = new ResizeObserver(() => {
    const hasReaderScrolled = view.scrollTop > 0;
    if (hasReaderScrolled) return stop();
    const top = topOf(text) + place.distance - topOf(view);
    if (top > view.scrollHeight - view.clientHeight + 1) return undefined;
    if (follower) follower.returnTo(top);
    else view.scrollTop = top;
    return stop();
  });
  for (const part of text.children) sizes.observe(part);
  return stop;
}

const textsIn = (view: HTMLElement) => [...view.querySelectorAll<HTMLElement>('[data-text]')];
const topOf = (element: Element) => element.getBoundingClientRect().top;
