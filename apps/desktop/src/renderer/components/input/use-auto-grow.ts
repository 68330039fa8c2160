import { useCallback, useLayoutEffect, useRef } from 'react';

/** Keeps a plain text area as high as its text. The caller calls `adjustHeight` after each edit. */
export function useAutoGrow({ minHeight = 72, maxHeight }: { minHeight?: number; maxHeight?: number } = {}) {
  const ref = useRef<HTMLTextAreaElement>(null);
  const adjustHeight = useCallback(() => {
    const field = ref.current;
    if (!field) return;
    field.style.height = 'auto';
    field.style.height = `${Math.min(Math.max(field.scrollHeight, minHeight), maxHeight || Infinity)}px`;
  }, [minHeight, maxHeight]);
  useLayoutEffect(adjustHeight, [adjustHeight]);
  return { ref, adjustHeight };
}
