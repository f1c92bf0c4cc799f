import type { ReactNode } from 'react';
import { revealCode } from '../../foreign/hidden-text.ts';
import { linkedLine, looksLikeFilePath, toFilePath } from '../links.ts';
import { useMarkdownActions } from '../MarkdownContext.tsx';

const LOOK = 'bg-fill-2 rounded-xs px-1 py-px font-mono text-[0.875em]';

/** Agents name files in code style; such a name opens the file. */
export function InlineCode({ children }: { children?: ReactNode }) {
  const { onFileClick } = useMarkdownActions();
  const text = typeof children === 'string' ? children : '';
  if (!onFileClick || !looksLikeFilePath(text))
    return (
      <code dir="ltr" className={LOOK}>
        {text ? revealCode(text) : children}
      </code>
    );
  return (
    <button
      type="button"
      dir="ltr"
      className={`${LOOK} hover:bg-fill-3 text-left`}
      onClick={() => onFileClick(toFilePath(text), linkedLine(text))}
    >
      {revealCode(text)}
    </button>
  );
}
