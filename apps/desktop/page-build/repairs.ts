import type { Plugin } from 'vite';

const cancelledEnd = /\w+\.useEffect\(\(\) => \(\) => window\.clearTimeout\(debounceTimerRef\.current\), \[\]\);/;

/**
 * While its viewport scrolls, the kit's scroll bar looks at it in every frame, until a timer ends that. Removed in this
 * time, the bar cancels the timer, and would go on looking for as long as the window is open.
 */
export function scrollBarRepair(): Plugin {
  return {
    name: 'scroll-bar-repair',
    transform: {
      filter: { id: /\/react-scroll-area\/dist\/index\.m?js/ },
      handler(code) {
        const repaired = code.replace(cancelledEnd, '');
        if (repaired === code) this.error('The scroll bar has changed. Does it still need this repair?');
        return { code: repaired, map: null };
      },
    },
  };
}
