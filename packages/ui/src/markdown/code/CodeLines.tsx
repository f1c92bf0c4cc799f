import { memo, type ReactNode } from 'react';
import { isSlowToLayOut } from '../../foreign/slow-scripts.ts';
import type { CodeToken, TokenLines } from './highlight.ts';

const LINES_PER_RUN = 50;
const LINE_HEIGHT = 20;

/** Plain until it is coloured. */
type Line = string | CodeToken[];

const isSameToken = (a: CodeToken, b?: CodeToken) =>
  a.content === b?.content && Object.entries(a.style ?? {}).every(([name, value]) => b.style?.[name] === value);

function isSameLine(a: Line, b?: Line): boolean {
  if (a === b || typeof a === 'string' || typeof b !== 'object') return a === b;
  return a.length === b.length && a.every((token, index) => isSameToken(token, b[index]));
}

const drawTokens = (tokens: CodeToken[]) =>
  tokens.map(({ content, style }, index) => (
    <span key={index} className="code-token" style={style}>
      {content}
    </span>
  ));

const LONGEST_LINE = 5000;
const LONGEST_SLOW_LINE = 1000;
const PART = /[^]{1,1000}/gu;

const isEndless = (line: string): boolean =>
  line.length > LONGEST_LINE || (line.length > LONGEST_SLOW_LINE && isSlowToLayOut(line));

/**
 * Compressed files and data have endless lines. Their parts take their place unread, and are laid out near the view.
 * Where lines wrap, `--part-height` has to say so, or thousands of parts would seem to be near.
 */
function drawText(text: string): ReactNode {
  if (!isEndless(text)) return text;
  return text.match(PART)!.map((part, index) => (
    <span
      key={index}
      className="inline-block max-w-full align-top"
      style={{
        contentVisibility: 'auto',
        containIntrinsicSize: `auto ${part.length}ch auto var(--part-height, ${LINE_HEIGHT}px)`,
      }}
    >
      {part}
    </span>
  ));
}

/** Colours that belong to an earlier text would show that text's characters. An endless line comes as one token. */
const inColour = (text: string, tokens?: CodeToken[]): Line =>
  tokens && !isEndless(text) && tokens.map(({ content }) => content).join('') === text ? tokens : text;

const drawLine = (line: Line) => (typeof line === 'string' ? drawText(line) : drawTokens(line));

export const CodeLine = ({ text, tokens }: { text: string; tokens?: CodeToken[] }) => drawLine(inColour(text, tokens));

/** Compared by value, since a colouring may bring all lines anew. Out of sight it is not laid out. */
const Run = memo(
  function Run({ lines, isLate }: { lines: Line[]; isLate: boolean }) {
    const lazy = { contentVisibility: 'auto', containIntrinsicHeight: lines.length * LINE_HEIGHT } as const;
    return (
      <span className={isLate ? 'block w-max min-w-full' : 'block'} style={isLate ? lazy : undefined}>
        {lines.map((line, index) => (
          <span key={index} className="block min-h-5">
            {drawLine(line)}
          </span>
        ))}
      </span>
    );
  },
  (a, b) => a.lines.length === b.lines.length && a.lines.every((line, index) => isSameLine(line, b.lines[index])),
);

/** Lines that arrived since the last colouring stand uncoloured below it, so that text never waits for colour. */
export function CodeLines({ code, lines }: { code: string; lines?: TokenLines }) {
  const current = code.split('\n').map((text, index) => inColour(text, lines?.[index]));
  return Array.from({ length: Math.ceil(current.length / LINES_PER_RUN) }, (_, run) => (
    <Run key={run} isLate={run > 0} lines={current.slice(run * LINES_PER_RUN, (run + 1) * LINES_PER_RUN)} />
  ));
}
