import { isTooLongToFormat, MarkdownDocument } from '@velto/ui/previews';
import { useMemo, useRef, useState } from 'react';
import { extractHeadings, TableOfContents } from './TableOfContents.tsx';

const FEWEST_HEADINGS = 3;
/** A heading this near the top is the one being read. */
const READING_LINE = 48;

/** The outline and the page differ in signs: in code, behind a backslash, or at a heading's end. */
const withoutSigns = (text: string) => text.replaceAll(/[^\p{L}\p{N}]/gu, '');

/** A Markdown file, with its outline beside it where there is room. */
export function OutlinedDocument({ content, filePath }: { content: string; filePath: string }) {
  const pane = useRef<HTMLDivElement>(null);
  const headings = useMemo(() => (isTooLongToFormat(content) ? [] : extractHeadings(content)), [content]);
  const [cursorLine, setCursorLine] = useState(1);
  /** By their words: the page also has headings that the outline doesn't list, such as underlined ones. */
  const findDrawn = () => {
    const drawn = [...(pane.current?.querySelectorAll('h1, h2, h3, h4, h5, h6') ?? [])];
    const left = drawn.map((element) => ({ element, name: element.localName + withoutSigns(element.textContent) }));
    return headings.flatMap(({ text, level, line }) => {
      const index = left.findIndex(({ name }) => name === `h${level}${withoutSigns(text)}`);
      return index < 0 ? [] : { line, element: left.splice(0, index + 1).at(-1)!.element };
    });
  };
  /** Where a click has led. A heading near the end can't reach the top, and must stay the marked one. */
  const jumpedTo = useRef<number>(undefined);
  const follow = () => {
    if (pane.current!.scrollTop === jumpedTo.current) return;
    jumpedTo.current = undefined;
    const edge = pane.current!.getBoundingClientRect().top + READING_LINE;
    setCursorLine(findDrawn().findLast(({ element }) => element.getBoundingClientRect().top <= edge)?.line ?? 1);
  };
  const show = (line: number) => {
    findDrawn()
      .find((drawn) => drawn.line === line)
      ?.element.scrollIntoView();
    jumpedTo.current = pane.current!.scrollTop;
    setCursorLine(line);
  };
  return (
    <div className="@container flex h-full">
      <div ref={pane} className="min-w-0 flex-1 overflow-auto" onScroll={follow}>
        <MarkdownDocument content={content} filePath={filePath} />
      </div>
      {headings.length >= FEWEST_HEADINGS && (
        <TableOfContents
          content={content}
          cursorLine={cursorLine}
          onHeadingClick={show}
          className="border-line hidden w-48 shrink-0 border-l @2xl:block"
        />
      )}
    </div>
  );
}
