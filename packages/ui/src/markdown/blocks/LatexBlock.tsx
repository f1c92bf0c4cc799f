/*
 * Typesets a LaTeX block as display math with KaTeX. Source that is judged too costly, or that
 * KaTeX can't parse, gives no HTML, and the caller's fallback is drawn in its place.
 */
import katex from 'katex';
import 'katex/dist/katex.min.css';
import { useMemo } from 'react';
import { isTooHardToTypeset } from '../parse-cost.ts';
import type { BlockProps } from './BlockFrame.tsx';

function typeset(code: string): string | undefined {
  if (isTooHardToTypeset(code)) return undefined;
  try {
    // `maxSize` caps sizes that a formula sets itself at 20em.
    return katex.renderToString(code, { displayMode: true, trust: false, strict: 'ignore', maxSize: 20 });
  } catch {
    // A whole LaTeX document, say, which is better read as source.
    return undefined;
  }
}

export default function LatexBlock({ code, fallback }: BlockProps) {
  const html = useMemo(() => typeset(code), [code]);
  return html ? (
    <div
      data-search-exclude="true"
      className="overflow-x-auto contain-paint"
      dangerouslySetInnerHTML={{ __html: html }}
    />
  ) : (
    fallback
  );
}
