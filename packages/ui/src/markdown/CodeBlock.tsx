/*
 * Shows a block of code with its language, a copy button and colours that may come later than the
 * text. The code is split into lines here, and each line is matched by its index with the
 * highlighter's tokens, or stays plain where they don't fit.
 */
import { memo, useContext } from 'react';
import { cn } from '../cn.ts';
import { CopyButton } from './CopyButton.tsx';
import { useHighlightedCode, type TokenLines } from './highlight.ts';
import { HighlightThemeContext } from './MarkdownContext.tsx';

interface CodeBlockProps {
  code: string;
  language?: string;
  /** More of the code is still to come. */
  isIncomplete?: boolean;
  className?: string;
}

/**
 * Memoised by the token array, so a line that is handed the same array again isn't drawn anew
 * while more code arrives.
 */
const Line = memo(function Line({ tokens }: { tokens: TokenLines[number] }) {
  return tokens.map((token, index) => (
    <span key={index} className="code-token" style={token.style}>
      {token.content}
    </span>
  ));
});

/** Lines that arrived since the last colouring stand uncoloured below it, so that text never waits for colour. */
function Lines({ code, lines }: { code: string; lines?: TokenLines }) {
  const plain = code.split('\n');
  return plain.map((text, index) => {
    const tokens = lines?.[index];
    // Tokens count as current when their lengths add up to that of the line: `const` and ` a` make
    // 7 and fit `const a`, but not `const ab` with its 8. An empty line fits an empty list of
    // tokens, both being 0.
    const isCurrent = tokens && tokens.reduce((length, { content }) => length + content.length, 0) === text.length;
    return (
      <span key={index} className="block min-h-5">
        {isCurrent ? <Line tokens={tokens} /> : text}
      </span>
    );
  });
}

export const CodeBlock = memo(function CodeBlock({ code, language, isIncomplete = false, className }: CodeBlockProps) {
  const themes = useContext(HighlightThemeContext);
  const lines = useHighlightedCode(code, language, themes, isIncomplete);
  // Without a language the caption leaves the flow, so that just the copy button lies over the
  // corner, and the `pre` brings the top padding that the caption row would have given.
  return (
    <figure
      className={cn('group/code bg-fill-1 ring-line relative overflow-hidden rounded-md ring-1 ring-inset', className)}
    >
      <figcaption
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
        dir="ltr"
        tabIndex={0}
        className={cn(
          'max-h-[480px] overflow-auto px-3.5 pb-3 font-mono text-[12.5px] leading-5',
          !language && 'pt-2.5 pb-2.5',
        )}
      >
        <code>
          <Lines code={code} lines={lines} />
        </code>
      </pre>
    </figure>
  );
});
