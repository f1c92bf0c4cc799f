import type { Passage } from '@velto/ui';

const UNREAD = 'script, style, svg, .katex-mathml, [data-search-exclude="true"]';
const LINES = 'p, li, td, th, h1, h2, h3, h4, h5, h6, div, .block';

/** What a reader sees of an element as one text, with the ways between its positions and the page. */
export class VisibleText {
  text = '';
  readonly #pieces: { node: Text; start: number }[] = [];

  constructor(root: Element) {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    let lastLine: Element | null | undefined;
    while (walker.nextNode()) {
      const node = walker.currentNode as Text;
      if (node.parentElement?.closest(UNREAD)) continue;
      const line = node.parentElement?.closest(LINES);
      if (lastLine && line !== lastLine) this.text += '\n';
      lastLine = line;
      this.#pieces.push({ node, start: this.text.length });
      this.text += node.data;
    }
  }

  /** By halving: a long answer has thousands of pieces, and a search as many passages in it. */
  #lastBefore(position: number): number {
    let [from, to] = [0, this.#pieces.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if (this.#pieces[middle]!.start < position) from = middle + 1;
      else to = middle;
    }
    return from - 1;
  }

  rangeOf({ start, end }: Passage): Range | undefined {
    const at = this.#lastBefore(start + 1);
    // Between two pieces there may be a line break, which is part of neither.
    const first = this.#pieces.slice(at, at + 2).find((piece) => piece.start + piece.node.length > start);
    const last = this.#pieces[this.#lastBefore(end)];
    if (!first || !last) return undefined;
    const range = new Range();
    range.setStart(first.node, Math.max(0, start - first.start));
    range.setEnd(last.node, Math.min(last.node.length, end - last.start));
    return range;
  }

  /** The part of a range that lies in this text, without blanks at its ends. */
  passageOf(range: Range): Passage | undefined {
    const inside = this.#pieces.filter(({ node }) => range.intersectsNode(node));
    const [first, last] = [inside[0], inside.at(-1)];
    if (!first || !last) return undefined;
    const from = first.start + (first.node === range.startContainer ? range.startOffset : 0);
    const to = last.start + (last.node === range.endContainer ? range.endOffset : last.node.length);
    const marked = this.text.slice(from, to);
    const start = to - marked.trimStart().length;
    return marked.trim() ? { start, end: start + marked.trim().length } : undefined;
  }
}
