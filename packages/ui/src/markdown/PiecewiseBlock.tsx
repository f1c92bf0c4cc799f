import { memo, useMemo, useRef, type ReactNode } from 'react';
import { Block, type BlockProps } from 'streamdown/core';
import { FencedBlock } from './blocks/BlockCode.tsx';
import { directionOf } from './direction.ts';
import { useSettledColumns } from './use-settled-columns.ts';

const ROWS_PER_PIECE = 10;
const MOST_GROWTH = 2;
/** Of one table. A larger one goes to the parser, which has a limit. */
const MOST_CELLS = 10_000;
const TABLE_HEAD = /^[^\n`~|]*\|[^\n]*\n(?=[^\n]*\|)[ |:]*-[ |:-]*\n/;

/** A long table as several short ones, each under the same head. Nothing for any other block. */
function splitTable(block: string): string[] | undefined {
  const head = TABLE_HEAD.exec(block)?.[0];
  const rows = head ? block.slice(head.length).trimEnd().split('\n') : [];
  if (rows.length * (head?.split('|').length ?? 0) > 2 * MOST_CELLS) return undefined;
  if (rows.length <= ROWS_PER_PIECE || rows.some((row) => !row.includes('|') && row !== rows.at(-1))) return undefined;
  // Repeated for every piece, a huge head would multiply the text.
  if (head && head.length * rows.length > MOST_GROWTH * ROWS_PER_PIECE * block.length) return undefined;
  return Array.from({ length: Math.ceil(rows.length / ROWS_PER_PIECE) }, (_, piece) => {
    const start = piece * ROWS_PER_PIECE;
    return head + rows.slice(start, start + ROWS_PER_PIECE).join('\n');
  });
}

/** The parser leaves line breaks around a table, which may not stand between its rows. */
function dropLooseText() {
  return (root: { children: { type: string }[] }) => {
    root.children = root.children.filter(({ type }) => type === 'element');
  };
}

const Bare = ({ children }: { children?: ReactNode }) => children;
const Nothing = () => null;

function LongTable({ pieces, ...block }: BlockProps & { pieces: string[] }) {
  const { components, rehypePlugins, content } = block;
  const first = useMemo(() => ({ ...components, table: Bare }), [components]);
  const later = useMemo(() => ({ ...first, thead: Nothing }), [first]);
  const plugins = useMemo(() => [...(rehypePlugins ?? []), dropLooseText], [rehypePlugins]);
  const direction = useMemo(() => directionOf(content), [content]);
  const table = useRef<HTMLTableElement>(null);
  const widths = useSettledColumns(table, pieces.length * ROWS_PER_PIECE);
  return (
    <div className="markdown-table" dir={direction}>
      <table ref={table}>
        {widths && (
          <colgroup>
            {widths.map((width, index) => (
              <col key={index} style={{ width }} />
            ))}
          </colgroup>
        )}
        {pieces.map((piece, index) => (
          <Block key={index} {...block} content={piece} components={index ? later : first} rehypePlugins={plugins} />
        ))}
      </table>
    </div>
  );
}

/** A block that is one plain fence and nothing else. Anything less usual is the parser's. */
export function readFence(block: string): { language: string; code: string } | undefined {
  const [opening, language = ''] = /^```([\w-]*)\n/.exec(block) ?? [];
  if (!opening) return undefined;
  const body = block.slice(opening.length - 1);
  const code = body.replace(/\n```\n*$|\n$/, '').slice(1);
  return /^ {0,3}```|[\r\0]/m.test(code) ? undefined : { language, code };
}

/**
 * Parsing a table takes longer with every row. In pieces, a new row costs only its own piece.
 * Code has nothing to parse, and yet the parser would walk through all of it for every new line.
 */
export const PiecewiseBlock = memo(function PiecewiseBlock(props: BlockProps) {
  const pieces = useMemo(() => splitTable(props.content), [props.content]);
  const fence = readFence(props.content);
  if (fence) return <FencedBlock {...fence} isIncomplete={props.isIncomplete} />;
  return pieces ? <LongTable {...props} pieces={pieces} /> : <Block {...props} />;
});
