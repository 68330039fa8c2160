import { useEffectEvent, useLayoutEffect, useRef, type RefObject } from 'react';

export const TRANSITION = { duration: 0.25, ease: [0.4, 0, 0.2, 1] } as const;

/** Animates a box to the height of new content. At other times, the box has its natural height without any delay. */
export function useHeightTransition(
  box: RefObject<HTMLElement | null>,
  contentKey: string,
  onChange?: (difference: number) => void,
): void {
  const shownHeight = useRef(0);
  const report = useEffectEvent((difference: number) => onChange?.(difference));

  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      const before = shownHeight.current;
      shownHeight.current = element.offsetHeight;
      if (before > 0 && shownHeight.current !== before) report(shownHeight.current - before);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [box]);

  useLayoutEffect(() => {
    const element = box.current;
    if (!element || shownHeight.current === 0 || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    // Animates to `auto`, so that the new height need not be measured. To measure it, the box would need its new height
    // for a moment, and this would change the scroll position of the chat above.
    element.style.setProperty('interpolate-size', 'allow-keywords');
    const glide = element.animate(
      { height: [`${shownHeight.current}px`, 'auto'] },
      { duration: TRANSITION.duration * 1000, easing: `cubic-bezier(${TRANSITION.ease.join()})` },
    );
    return () => glide.cancel();
  }, [box, contentKey]);
}
