import { useCallback } from 'react';

interface StackOptions {
  /** The distance between badges if there is enough room. */
  gap: number;
  /** The width of the part of a badge that stays visible when the next badge covers the rest. */
  minVisible: number;
  /** The width that stays free at the start of the row. */
  reservedStart: number;
}

/** The distance between a badge's text and its right edge. */
const BADGE_PADDING = 8;
const TEXT_FADE_WIDTH = 16;

/**
 * Returns a ref for a row of badges. If the row is too narrow, the badges overlap. The hook sets their styles directly,
 * without rendering them again.
 */
export function useDynamicStack({ gap = 8, minVisible = 20, reservedStart = 0 }: Partial<StackOptions> = {}) {
  return useCallback(
    (row: HTMLElement | null) => {
      if (!row) return undefined;
      const arrange = () => {
        const badges = [...row.children].filter((child) => child instanceof HTMLElement);
        const widths = badges.map((badge) => badge.offsetWidth);
        const margins = stackMargins(widths, row.clientWidth, { gap, minVisible, reservedStart });
        badges.forEach(({ style }, index) => {
          style.marginLeft = `${margins[index]}px`;
          const gapAfter = margins[index + 1] ?? Infinity;
          style.maskImage = fadeMask(widths[index] ?? 0, gapAfter);
          style.setProperty('--text-fade', textFade(gapAfter));
          style.position = 'relative';
          style.zIndex = String(index);
        });
      };
      arrange();
      const resizes = new ResizeObserver(arrange);
      const changes = new MutationObserver(arrange);
      resizes.observe(row);
      changes.observe(row, { childList: true, characterData: true, subtree: true });
      return () => {
        resizes.disconnect();
        changes.disconnect();
      };
    },
    [gap, minVisible, reservedStart],
  );
}

/**
 * Returns the left margin of each badge. In a narrower row, the gaps shrink first. Then each badge covers a part of the
 * one before it, so that only the last one is fully visible.
 */
export function stackMargins(
  widths: number[],
  rowWidth: number,
  { gap, minVisible, reservedStart }: StackOptions,
): number[] {
  const covered = widths.slice(0, -1);
  const room = rowWidth - reservedStart;
  const total = widths.reduce((sum, width) => sum + width, 0);
  const even = Math.min(gap, (room - total) / covered.length);
  const strip = Math.max(minVisible, (room - (widths.at(-1) ?? 0)) / covered.length);
  const narrowest = Math.min(...covered);
  const blend = strip >= narrowest ? 0 : Math.min(1, (narrowest - strip) / (narrowest / 2));
  return [0, ...covered.map((width) => even * (1 - blend) + (strip - width) * blend)];
}

/** Returns a CSS mask that fades the right end of a badge if the next badge is close to it or covers it. */
export function fadeMask(width: number, gapAfter: number): string {
  if (gapAfter >= 4) return 'none';
  const opacity = 1 - 0.66 * Math.min(1, (4 - gapAfter) / 36);
  const end = Math.max(0, -gapAfter - 24);
  const start = Math.min(width - 12, end + 36);
  return `linear-gradient(to right, black calc(100% - ${start}px), rgb(0 0 0 / ${opacity.toFixed(3)}) calc(100% - ${end}px))`;
}

/** Returns a CSS mask that fades out the text of a badge before the next badge begins, so that no letter is cut. */
function textFade(gapAfter: number): string {
  if (gapAfter >= 0) return 'none';
  const covered = -gapAfter - BADGE_PADDING;
  return `linear-gradient(to right, black calc(100% - ${covered + TEXT_FADE_WIDTH}px), transparent calc(100% - ${covered}px))`;
}
