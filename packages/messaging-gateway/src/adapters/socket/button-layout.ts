/** Stands where a platform refuses an empty text. */
export const FILLER = '·';

export const cutLabel = (label: string, maxLength: number): string =>
  label.slice(0, maxLength).toWellFormed() || FILLER;

export function inRows<Item>(items: Item[], perRow: number): Item[][] {
  const rowCount = Math.ceil(items.length / perRow);
  return Array.from({ length: rowCount }, (_, row) => items.slice(row * perRow, (row + 1) * perRow));
}
