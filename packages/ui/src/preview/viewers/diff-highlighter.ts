import { preloadHighlighter } from '@pierre/diffs';
import type { knownThemes } from '../../markdown/code/known-themes.ts';

const loading = new Map<string, Promise<void>>();

/** Without it the library draws nothing yet, and doesn't say so. The colours of a language come later. */
export function loadedHighlighter({ light, dark }: ReturnType<typeof knownThemes>): Promise<void> {
  const key = `${light} ${dark}`;
  const known = loading.get(key) ?? preloadHighlighter({ themes: [light, dark], langs: ['text'] });
  loading.set(key, known);
  return known;
}
