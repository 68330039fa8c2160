import type { Plugin } from 'vite';

const cancelledEnd = /\w+\.useEffect\(\(\) => \(\) => window\.clearTimeout\(debounceTimerRef\.current\), \[\]\);/;

/**
 * Repairs the scroll bar of the UI library. During scrolling, the scroll bar checks its area in every frame until a
 * timer ends the checks. A scroll bar that is removed during this time cancels the timer, so the checks would continue
 * until the window is closed. With this repair, the timer is not cancelled.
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
