import { useCallback, useLayoutEffect, useRef } from 'react';

/** Makes a plain text area as tall as its text. Its owner calls `adjustHeight` after each change. */
export function useAutoGrow({ minHeight = 72, maxHeight }: { minHeight?: number; maxHeight?: number } = {}) {
  const ref = useRef<HTMLTextAreaElement>(null);
  const adjustHeight = useCallback(() => {
    const field = ref.current;
    if (!field) return;
    // Otherwise the scroll height would never be less than the present one.
    field.style.height = 'auto';
    field.style.height = `${Math.min(Math.max(field.scrollHeight, minHeight), maxHeight || Infinity)}px`;
  }, [minHeight, maxHeight]);
  useLayoutEffect(adjustHeight, [adjustHeight]);
  return { ref, adjustHeight };
}
