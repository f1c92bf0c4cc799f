const LONGEST_PIECE = 5000;
const PIECE = /[^]{0,4999}(?:\n|$)|[^]{5000}/gu;
const LINE_HEIGHT = 20;
const LINE_LENGTH = 100;

/** Plain text of any length. The browser lays out only its pieces near the view. */
export function LongText({ children: text }: { children: string }) {
  if (text.length <= LONGEST_PIECE) return text;
  return text.match(PIECE)!.map((piece, index) => {
    const lines = Math.max(piece.split('\n').length - 1, piece.length / LINE_LENGTH);
    const style = { contentVisibility: 'auto', containIntrinsicHeight: `auto ${lines * LINE_HEIGHT}px` } as const;
    return (
      <span key={index} className="block" style={style}>
        {piece}
      </span>
    );
  });
}
