export type Sorting<Id> = { id: Id; desc: boolean }[];

/** The user's order, and behind it the columns that it doesn't know yet. */
export const orderedColumns = <Id>(chosen: readonly Id[], all: readonly Id[]): Id[] => [
  ...new Set([...chosen, ...all]),
];

export const moveColumn = <Id>(order: readonly Id[], moved: Id, target: Id): Id[] =>
  order.filter((id) => id !== moved).toSpliced(order.indexOf(target), 0, moved);

/** Ascending, descending, not at all. */
export function cycleSort<Id>(sorting: Sorting<Id>, id: Id, keepsOthers: boolean): Sorting<Id> {
  const kept = sorting.filter((entry) => keepsOthers || entry.id === id);
  const index = kept.findIndex((entry) => entry.id === id);
  if (index < 0) return [...kept, { id, desc: false }];
  return kept[index]?.desc ? kept.toSpliced(index, 1) : kept.with(index, { id, desc: true });
}
