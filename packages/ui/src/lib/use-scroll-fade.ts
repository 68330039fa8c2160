import { useCallback, useState } from 'react';

/** Fades the left and right edges of a box as long as it can be scrolled in that direction. */
export function useScrollFade(fadeWidth = 32) {
  const [canScrollLeft, setCanScrollLeft] = useState(false);
  const [canScrollRight, setCanScrollRight] = useState(false);

  const scrollRef = useCallback((box: HTMLElement | null) => {
    if (!box) return undefined;
    const measure = () => {
      setCanScrollLeft(box.scrollLeft > 1);
      setCanScrollRight(box.scrollLeft + box.clientWidth < box.scrollWidth - 1);
    };
    // The observer also calls `measure` for the initial size.
    const observer = new ResizeObserver(measure);
    for (const element of [box, ...box.children]) observer.observe(element);
    box.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      box.removeEventListener('scroll', measure);
    };
  }, []);

  const left = canScrollLeft ? `transparent, black ${fadeWidth}px` : 'black';
  const right = canScrollRight ? `black calc(100% - ${fadeWidth}px), transparent` : 'black';
  const maskImage = canScrollLeft || canScrollRight ? `linear-gradient(to right, ${left}, ${right})` : undefined;
  return { scrollRef, maskImage, canScrollLeft, canScrollRight };
}
