/* oxlint-disable velto-agent/no-localstorage -- the key of a stored layout has another form than those of lib/storage.ts */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { z } from 'zod';
import { byExtension, byOrigin, kindLabel, ownName } from '../../../lib/workspace-files.ts';

export const COLUMNS = {
  name: { titleKey: 'common.name', width: 320 },
  kind: { titleKey: 'common.type', width: 120 },
  origin: { titleKey: 'files.groupOrigin', width: 120 },
  size: { titleKey: 'files.colSize', width: 100 },
  date: { titleKey: 'sidebar.groupByDate', width: 130 },
};
export type ColumnId = keyof typeof COLUMNS;

const COLUMN_IDS = Object.keys(COLUMNS) as ColumnId[];
const Id = z.enum(COLUMN_IDS);
const LayoutSchema = z.object({
  sorting: z.array(z.object({ id: Id, desc: z.boolean() })).catch([]),
  columnVisibility: z.partialRecord(Id, z.boolean()).catch({}),
  columnOrder: z.array(Id).catch([]),
  columnSizing: z.partialRecord(Id, z.number().positive()).catch({}),
});
export type TableLayout = z.infer<typeof LayoutSchema>;
type Sorting = TableLayout['sorting'];

export const isColumnId = (id: unknown): id is ColumnId => Id.safeParse(id).success;

export function readLayout(storageKey: string): TableLayout {
  try {
    return LayoutSchema.parse(JSON.parse(localStorage.getItem(`velto.filesTable.${storageKey}`) ?? '{}'));
  } catch {
    return { sorting: [], columnVisibility: {}, columnOrder: [], columnSizing: {} };
  }
}

export function writeLayout(storageKey: string, layout: TableLayout): void {
  try {
    localStorage.setItem(`velto.filesTable.${storageKey}`, JSON.stringify(layout));
  } catch {
    // The table goes on with what it holds.
  }
}

export const orderedColumns = ({ columnOrder }: TableLayout): ColumnId[] => [
  ...new Set([...columnOrder, ...COLUMN_IDS]),
];

export const moveColumn = (order: ColumnId[], id: ColumnId, target: ColumnId): ColumnId[] =>
  order.filter((other) => other !== id).toSpliced(order.indexOf(target), 0, id);

/** Ascending, descending, not at all. */
export function toggleSort(sorting: Sorting, id: ColumnId, keepsOthers: boolean): Sorting {
  const kept = keepsOthers ? sorting : sorting.filter((sort) => sort.id === id);
  const current = kept.find((sort) => sort.id === id);
  if (!current) return [...kept, { id, desc: false }];
  return current.desc ? kept.filter((sort) => sort !== current) : kept.with(kept.indexOf(current), { id, desc: true });
}

const collator = new Intl.Collator(undefined, { numeric: true });

export function sortFiles(files: WorkspaceFile[], sorting: Sorting): WorkspaceFile[] {
  if (sorting.length === 0) return files;
  const valueOf: Record<ColumnId, (file: WorkspaceFile) => string | number> = {
    name: ownName,
    kind: byExtension(kindLabel),
    origin: byOrigin(),
    size: ({ size }) => size,
    date: ({ mtime }) => mtime ?? 0,
  };
  const rows = files.map((file) => ({ file, values: sorting.map(({ id }) => valueOf[id](file)) }));
  rows.sort((first, second) => {
    for (const [index, { desc }] of sorting.entries()) {
      const [a, b] = [first.values[index]!, second.values[index]!];
      const order = typeof a === 'number' ? a - Number(b) : collator.compare(a, String(b));
      if (order !== 0) return desc ? -order : order;
    }
    return 0;
  });
  return rows.map(({ file }) => file);
}
