/*
 * Draws text as numbered, coloured lines in a scrolling box, or a short notice when the text holds
 * a NUL character. The text is split and bounded once per value, then takes one of three ways:
 * drawn whole, drawn whole with its rows laid out near the view, or, beyond 1500 lines, drawn
 * through a virtualizer. One zero-based index ties together a line, its colour tokens, its printed
 * number and the mark, so these must all count from the same first line.
 */
import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import { useVirtualizer } from '@tanstack/react-virtual';
import { useContext, useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../cn.ts';
import { revealCode } from '../../foreign/hidden-text.ts';
import { getLanguageFromPath } from '../../language.ts';
import { CodeLine } from '../../markdown/code/CodeLines.tsx';
import { useHighlightedCode } from '../../markdown/code/highlight.ts';
import { HighlightThemeContext } from '../../markdown/MarkdownContext.tsx';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { extensionOf } from '../classify-file.ts';

interface CodeViewerProps {
  code: string;
  filePath?: string;
  language?: string;
  startLine?: number;
  /** Brought into view, and marked. */
  line?: number;
  className?: string;
}

/** Up to here every line is drawn, so that all can be selected; beyond it only those in view. */
const MAX_DRAWN_LINES = 1500;
/**
 * Counted in characters. Above it no grammar is handed to the highlighter, and a text of few lines
 * has its rows laid out lazily.
 */
const MAX_COLOURED_LENGTH = 400_000;
/**
 * In pixels, the height of "leading-5" at a root font size of 16px. Long texts are placed by
 * multiplying with it and never measured, so a change of the class needs a change here.
 */
const LINE_HEIGHT = 20;
const USUAL_WIDTH = 100;
/** The places of all lines are worked out before one is drawn, and no page is higher than a million and a half. */
const MOST_LINES = 500_000;
const LONGEST_LINE = 500_000;

/**
 * Drops a leading byte order mark and one final line break, so "a\nb\n" gives two lines and not
 * three. The split asks for one piece more than may be shown: its presence tells that the text
 * went on.
 */
function toLines(code: string): { lines: string[]; isCut: boolean } {
  const all = breakEndlessWords(code)
    .replace(/^\uFEFF|\r?\n$/g, '')
    .split(/\r?\n/, MOST_LINES + 1);
  const isCut = all.length > MOST_LINES || all.some(({ length }) => length > LONGEST_LINE);
  return { lines: isCut ? all.slice(0, MOST_LINES).map((line) => line.slice(0, LONGEST_LINE)) : all, isCut };
}

/** A long line is wrapped, and laid out only near the view. */
const outOfSight = ({ length }: string) => ({
  contentVisibility: 'auto' as const,
  containIntrinsicHeight: `auto ${Math.ceil(length / USUAL_WIDTH) * LINE_HEIGHT}px`,
});

function OpenElsewhere({ filePath }: { filePath?: string }) {
  const { t } = useTranslation();
  const { onOpenFileExternal } = usePlatform();
  if (!filePath || !onOpenFileExternal) return null;
  return (
    <button type="button" className="text-accent-ink hover:underline" onClick={() => onOpenFileExternal(filePath)}>
      {t('preview.openExternally')}
    </button>
  );
}

function NoText({ filePath }: { filePath?: string }) {
  return (
    <div className="text-muted flex h-full flex-col items-center justify-center gap-2 p-8">
      {useTranslation().t('fileViewer.notText')}
      <OpenElsewhere filePath={filePath} />
    </div>
  );
}

function NumberedLines({ code, filePath = '', language, startLine = 1, line, className }: CodeViewerProps) {
  const { t } = useTranslation();
  const { lines, isCut } = useMemo(() => toLines(code), [code]);
  const known = getLanguageFromPath(filePath, language);
  // Most other grammars bear the ending of their files as a name, such as "php".
  const grammar = known === 'plaintext' ? extensionOf(filePath) : known;
  const tokens = useHighlightedCode(
    code,
    code.length > MAX_COLOURED_LENGTH ? undefined : grammar,
    useContext(HighlightThemeContext),
    false,
  );
  const scroller = useRef<HTMLDivElement>(null);
  // Such lines don't wrap, since each must be exactly one row high for the virtualizer's sums to
  // hold.
  const isLong = lines.length > MAX_DRAWN_LINES;
  const isHeavy = !isLong && code.length > MAX_COLOURED_LENGTH;
  // oxlint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoised child
  const virtualizer = useVirtualizer({
    enabled: isLong,
    count: lines.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => LINE_HEIGHT,
    overscan: 40,
  });
  const marked = line === undefined ? -1 : Math.min(line - startLine, lines.length - 1);
  useEffect(() => {
    if (marked < 0) return;
    if (isLong) virtualizer.scrollToIndex(marked, { align: 'center' });
    else scroller.current?.querySelector('[data-marked]')?.scrollIntoView({ block: 'center' });
  }, [marked, isLong, virtualizer]);
  // In a long text these indexes are consecutive, and the padding above stands in for what
  // precedes them: a first index of 200 gives 4000px. There may be none yet on the first render.
  const drawn = isLong ? virtualizer.getVirtualItems().map(({ index }) => index) : [...lines.keys()];
  // Wide enough for the highest number, plus four characters of which two are the padding: 99
  // lines from 1 give "7ch".
  const gutterWidth = `${String(startLine + lines.length).length + 4}ch`;
  return (
    <div ref={scroller} dir="ltr" tabIndex={0} className={cn('h-full overflow-auto py-3 outline-none', className)}>
      {isCut && (
        <p className="text-info-ink sticky left-0 flex gap-3 px-4 pb-3 text-sm">
          {t('preview.textCut')}
          <OpenElsewhere filePath={filePath} />
        </p>
      )}
      <pre
        className="font-mono text-[12.5px] leading-5"
        style={isLong ? { height: lines.length * LINE_HEIGHT, paddingTop: (drawn[0] ?? 0) * LINE_HEIGHT } : undefined}
      >
        {drawn.map((index) => (
          <div
            key={index}
            data-marked={index === marked || undefined}
            className="data-marked:bg-accent/15 flex min-h-5"
            style={isHeavy ? outOfSight(lines[index]!) : undefined}
          >
            <span
              aria-hidden
              className="text-faint shrink-0 pr-[2ch] text-right select-none"
              style={{ width: gutterWidth }}
            >
              {startLine + index}
            </span>
            <code
              className={cn(
                'pr-4',
                !isLong && 'min-w-0 [--part-height:200px] [overflow-wrap:anywhere] whitespace-break-spaces',
              )}
            >
              <CodeLine text={revealCode(lines[index]!)} tokens={tokens?.[index]} />
            </code>
          </div>
        ))}
      </pre>
    </div>
  );
}

export function CodeViewer(props: CodeViewerProps) {
  return props.code.includes('\0') ? <NoText filePath={props.filePath} /> : <NumberedLines {...props} />;
}
