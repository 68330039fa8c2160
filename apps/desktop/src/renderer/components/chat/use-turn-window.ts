import { ScrollFollower } from '@zorva-agent/ui/chat/scroll-follower.ts';
import { startTransition, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';

const TURNS_PER_PAGE = 20;
/** When the view moves to a turn, this many turns above it are drawn too. */
const TURNS_ABOVE = 5;

/**
 * Decides which turns are drawn, and scrolls the view. It starts at the end, and adds older turns one page at a time.
 */
export function useTurnWindow(turnCount: number) {
  const viewportRef = useRef<HTMLDivElement>(null);
  const listRef = useRef<HTMLDivElement>(null);
  const follower = useRef<ScrollFollower>(null);
  const lastPage = Math.max(0, turnCount - TURNS_PER_PAGE);
  // The index of the first drawn turn, counted from the beginning of the conversation. So a new turn at the end does
  // not remove an old one that the user may be reading.
  const [wantedFirst, setWantedFirst] = useState(lastPage);
  const firstDrawn = Math.min(wantedFirst, lastPage);

  function showOlder(): void {
    const viewport = viewportRef.current;
    const anchor = listRef.current?.querySelector('[data-turn]');
    if (firstDrawn === 0 || !viewport || !anchor) return;
    const { top } = anchor.getBoundingClientRect();
    // Draws the turns and corrects the scroll position in one step, so that no frame shows a jump.
    flushSync(() => setWantedFirst(Math.max(0, firstDrawn - TURNS_PER_PAGE)));
    viewport.scrollTop += anchor.getBoundingClientRect().top - top;
  }

  const onNearTop = useEffectEvent(showOlder);
  useLayoutEffect(() => {
    if (!viewportRef.current || !listRef.current) return undefined;
    const started = new ScrollFollower(viewportRef.current, listRef.current, () => onNearTop());
    follower.current = started;
    started.start();
    return () => started.dispose();
  }, []);

  return {
    viewportRef,
    listRef,
    firstDrawn,
    showOlder,
    followEnd: () => follower.current?.follow(),
    /** Draws the turn. The caller scrolls to it. */
    reveal(turnIndex: number): void {
      follower.current?.release();
      // Uses a transition, because this may draw hundreds of turns and the search box must stay usable.
      startTransition(() => setWantedFirst((first) => Math.min(first, Math.max(0, turnIndex - TURNS_ABOVE))));
    },
  };
}
