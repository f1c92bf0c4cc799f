import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { escapeHidden, toVisiblePieces, type TextPiece } from './hidden-text.ts';
import { cutIntoParts, LongText } from './LongText.tsx';

interface ForeignTextProps {
  children: string;
  /** A command, a path or an address: its characters stand in the order in which a program reads them. */
  isCode?: boolean;
  className?: string;
}

const MARK = 'bg-info/15 text-info-ink rounded-xs px-1 [unicode-bidi:isolate]';
/** More elements than this would stall the window. */
const MAX_MARKS = 2000;

function Piece({ piece }: { piece: TextPiece }) {
  const { t, i18n } = useTranslation();
  if (piece.type === 'text') return piece.text;
  if (piece.type === 'look-alike') {
    const script = new Intl.DisplayNames(i18n.language, { type: 'script' }).of(piece.script);
    return (
      <span className={MARK}>
        {piece.text} <span className="font-sans text-[0.8em]">{script}</span>
      </span>
    );
  }
  if (piece.type === 'escape') return <span className={cn(MARK, 'font-mono')}>{piece.text}</span>;
  const key = piece.type === 'blanks' ? 'foreign.blanks' : 'foreign.blankLines';
  return <span className={cn(MARK, 'font-sans')}>{t(key, { count: piece.count })}</span>;
}

/** Text of a model, a tool or another program, drawn whole for someone who has to judge it. */
export function ForeignText({ children, isCode = false, className }: ForeignTextProps) {
  const parts = useMemo(() => cutIntoParts(children).map(toVisiblePieces), [children]);
  const drawPieces = (_: string, part: number) =>
    parts[part]!.map((piece, index) => <Piece key={index} piece={piece} />);
  return (
    <span
      dir={isCode ? 'ltr' : 'auto'}
      className={cn(
        '[overflow-wrap:anywhere] whitespace-break-spaces',
        isCode && 'font-mono [unicode-bidi:isolate-override]',
        className,
      )}
    >
      <LongText draw={parts.flat().length > MAX_MARKS ? escapeHidden : drawPieces}>{children}</LongText>
    </span>
  );
}

/** A command or a prompt in a box of its own. It is as tall as its text: put it into a `CountedScroll`. */
export const ForeignBlock = ({ className, ...props }: ForeignTextProps) => (
  <ForeignText
    {...props}
    className={cn(
      'bg-paper ring-line text-foreground block overflow-clip rounded-md px-3 py-2 ring-1 ring-inset',
      props.isCode && 'text-[12px] leading-4.5',
      className,
    )}
  />
);
