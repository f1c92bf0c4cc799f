/**
 * Holds the order and sorting of a table's columns as plain values: each function returns a new
 * array and leaves its input as it was. In a `Sorting`, the first entry weighs most and later ones
 * only break its ties.
 */
export type Sorting<Id> = { id: Id; desc: boolean }[];

/** The user's order, and behind it the columns that it doesn't know yet. */
export const orderedColumns = <Id>(chosen: readonly Id[], all: readonly Id[]): Id[] => [
  ...new Set([...chosen, ...all]),
];

/**
 * The index is taken before the removal, so the column lands where the target stood: in a, b, c,
 * moving a to c gives b, c, a.
 */
export const moveColumn = <Id>(order: readonly Id[], moved: Id, target: Id): Id[] =>
  order.filter((id) => id !== moved).toSpliced(order.indexOf(target), 0, moved);

/** Ascending, descending, not at all. */
export function cycleSort<Id>(sorting: Sorting<Id>, id: Id, keepsOthers: boolean): Sorting<Id> {
  // The column's own entry survives even when the others go, or its cycle would start over with
  // each click.
  const kept = sorting.filter((entry) => keepsOthers || entry.id === id);
  const index = kept.findIndex((entry) => entry.id === id);
  if (index < 0) return [...kept, { id, desc: false }];
  return kept[index]?.desc ? kept.toSpliced(index, 1) : kept.with(index, { id, desc: true });
}

const collator = new Intl.Collator(undefined, { numeric: true });
const compare = (a: string | number, b: string | number) =>
  typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b));

/** Reads each value once, since there may be thousands of rows. */
export function sortRows<Row, Id>(
  rows: readonly Row[],
  sorting: Sorting<Id>,
  valueOf: (row: Row, id: Id) => string | number,
): Row[] {
  const keyed = rows.map((row) => ({ row, values: sorting.map(({ id }) => valueOf(row, id)) }));
  keyed.sort((a, b) => {
    for (const [index, { desc }] of sorting.entries()) {
      const order = compare(a.values[index]!, b.values[index]!);
      if (order !== 0) return desc ? -order : order;
    }
    // The sort is stable, so rows that tie in every column keep their given order.
    return 0;
  });
  return keyed.map(({ row }) => row);
}
