/*
 * Draws code in a frame with its language and a copy button, coloured as soon as the highlighter
 * has answered. The text first goes through `revealCode`, and that form is both coloured and
 * drawn, while the copy button hands out `code` as it came. Where the content is to be approved,
 * `WHOLE` lifts the height limit and wraps long lines, so that nothing is left to scroll to.
 */
import { memo, useContext, useMemo } from 'react';
import { cn } from '../../cn.ts';
import { revealCode } from '../../foreign/hidden-text.ts';
import { CodeLines } from './CodeLines.tsx';
import { CopyButton } from './CopyButton.tsx';
import { useHighlightedCode } from './highlight.ts';
import { HighlightThemeContext, useMarkdownActions } from '../MarkdownContext.tsx';

/** Without any part that must be scrolled to, and with each letter where a program reads it. */
const WHOLE =
  '[--part-height:200px] [&_pre]:max-h-none [&_pre]:[overflow-wrap:anywhere] [&_pre]:whitespace-break-spaces [&_pre]:[unicode-bidi:isolate-override] [&_code>span]:w-auto';

interface CodeBlockProps {
  code: string;
  /**
   * Without it the code stays uncoloured, and the caption shrinks to a copy button that floats in
   * the corner.
   */
  language?: string;
  /** More of the code is still to come. */
  isIncomplete?: boolean;
  className?: string;
}

export const CodeBlock = memo(function CodeBlock({ code, language, isIncomplete = false, className }: CodeBlockProps) {
  const themes = useContext(HighlightThemeContext);
  const { isToBeApproved } = useMarkdownActions();
  const shown = useMemo(() => revealCode(code), [code]);
  // This has to be given the same text as `CodeLines`, which drops the colours of a line whose
  // tokens don't add up to its text.
  const lines = useHighlightedCode(shown, language, themes, isIncomplete);
  return (
    <figure
      dir="ltr"
      className={cn(
        'group/code bg-fill-1 ring-line relative overflow-hidden rounded-md ring-1 ring-inset',
        isToBeApproved && WHOLE,
        className,
      )}
    >
      <figcaption
        data-search-exclude="true"
        className={cn(
          'text-faint flex h-8 items-center justify-between pr-1 pl-3.5 text-xs select-none',
          !language && 'absolute top-0 right-0',
        )}
      >
        <span className="font-mono">{language}</span>
        <CopyButton
          text={code}
          className="size-6 opacity-0 group-focus-within/code:opacity-100 group-hover/code:opacity-100 [&>svg]:size-3.5"
        />
      </figcaption>
      <pre
        tabIndex={0}
        className={cn(
          'max-h-[480px] overflow-auto px-3.5 pb-3 font-mono text-[12.5px] leading-5',
          !language && 'pt-2.5 pb-2.5',
        )}
      >
        <code>
          <CodeLines code={shown} lines={lines} />
        </code>
      </pre>
    </figure>
  );
});
