import type { ReactNode } from 'react';
import { revealCode } from '../../foreign/hidden-text.ts';
import { FILE_LINK } from '../Link.tsx';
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
  // No button: that is a box, and a long path would take whole lines of its own.
  return (
    <code
      {...FILE_LINK}
      dir="ltr"
      className={`${LOOK} hover:bg-fill-3 cursor-pointer`}
      onClick={() => onFileClick(toFilePath(text), linkedLine(text))}
    >
      {revealCode(text)}
    </code>
  );
}
