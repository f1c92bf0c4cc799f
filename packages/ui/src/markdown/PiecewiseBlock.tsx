import { memo, useMemo, type ReactNode } from 'react';
import { Block, type BlockProps } from 'streamdown/core';

const ROWS_PER_PIECE = 10;
const TABLE_HEAD = /^[^\n`~]*\|[^\n]*\n(?=[^\n]*\|)[ |:]*-[ |:-]*\n/;

/** A long table as several short ones, each under the same head. Nothing for any other block. */
export function splitTable(block: string): string[] | undefined {
  const head = TABLE_HEAD.exec(block)?.[0];
  const rows = head ? block.slice(head.length).trimEnd().split('\n') : [];
  if (rows.length <= ROWS_PER_PIECE || rows.some((row) => !row.includes('|') && row !== rows.at(-1))) return undefined;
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
  const { components, rehypePlugins } = block;
  const first = useMemo(() => ({ ...components, table: Bare }), [components]);
  const later = useMemo(() => ({ ...first, thead: Nothing }), [first]);
  const plugins = useMemo(() => [...(rehypePlugins ?? []), dropLooseText], [rehypePlugins]);
  return (
    <div className="markdown-table">
      <table>
        {pieces.map((piece, index) => (
          <Block key={index} {...block} content={piece} components={index ? later : first} rehypePlugins={plugins} />
        ))}
      </table>
    </div>
  );
}

/** Parsing a table takes longer with every row. In pieces, a new row costs only its own piece. */
export const PiecewiseBlock = memo(function PiecewiseBlock(props: BlockProps) {
  const pieces = useMemo(() => splitTable(props.content), [props.content]);
  return pieces ? <LongTable {...props} pieces={pieces} /> : <Block {...props} />;
});
