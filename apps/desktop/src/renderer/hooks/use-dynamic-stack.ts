import { useCallback } from 'react';

interface StackOptions {
  /** Between badges, while there is room. */
  gap: number;
  /** The narrowest strip that a covered badge keeps. */
  minVisible: number;
  /** Kept free at the start of the row. */
  reservedStart: number;
}

/** Between a badge's text and its right edge. */
const BADGE_PADDING = 8;
const TEXT_FADE_WIDTH = 16;

/** A ref for a row of badges, which overlap as room runs out. It writes their styles itself, in the same frame. */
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

/** Left margins. Gaps shrink evenly at first; then the row blends into equal strips with a whole last badge. */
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

/** A badge fades toward the neighbour that comes close to it or covers it. */
export function fadeMask(width: number, gapAfter: number): string {
  if (gapAfter >= 4) return 'none';
  const opacity = 1 - 0.66 * Math.min(1, (4 - gapAfter) / 36);
  const end = Math.max(0, -gapAfter - 24);
  const start = Math.min(width - 12, end + 36);
  return `linear-gradient(to right, black calc(100% - ${start}px), rgb(0 0 0 / ${opacity.toFixed(3)}) calc(100% - ${end}px))`;
}

/** The mask for a badge's text, which ends before the next badge, so that no letter is cut in two. */
function textFade(gapAfter: number): string {
  if (gapAfter >= 0) return 'none';
  const covered = -gapAfter - BADGE_PADDING;
  return `linear-gradient(to right, black calc(100% - ${covered + TEXT_FADE_WIDTH}px), transparent calc(100% - ${covered}px))`;
}
