/** Stands where a platform refuses an empty text. */
export const FILLER = '·';

export const cutLabel = (label: string, maxLength: number): string =>
  label.slice(0, maxLength).toWellFormed() || FILLER;

export function inRows<Item>(items: Item[], perRow: number): Item[][] {
  const rowCount = Math.ceil(items.length / perRow);
  return Array.from({ length: rowCount }, (_, row) => items.slice(row * perRow, (row + 1) * perRow));
}

const FENCE = '```';
/** What `keepCodeFenced` may add to a chunk. */
export const FENCE_ROOM = 2 * (FENCE.length + 1);

/** The rest of a command that was cut in two must stay code, where no markup can hide a part of it. */
export function keepCodeFenced(chunks: string[]): string[] {
  let isInCode = false;
  return chunks.map((chunk, index) => {
    const text = isInCode ? `${FENCE}\n${chunk}` : chunk;
    isInCode = text.split(FENCE).length % 2 === 0 && index < chunks.length - 1;
    return isInCode ? `${text}\n${FENCE}` : text;
  });
}
