/** Never between the two halves of a character, which would arrive as two unreadable ones. */
export function* cutText(text: string, length: number): Generator<string> {
  for (let from = 0; from < text.length;) {
    const isSplit = /[\uD800-\uDBFF]/.test(text.charAt(from + length - 1));
    const to = from + length - (isSplit ? 1 : 0);
    yield text.slice(from, to);
    from = to;
  }
}
