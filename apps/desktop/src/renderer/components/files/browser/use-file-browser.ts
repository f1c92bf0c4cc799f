/*
 * Holds the state of a file browser and derives from it what the screen draws. The workspace's
 * files pass through fixed steps: by kind, into folders, sorted, filtered by search and origin,
 * and grouped. Each step is memoised on the one before, so typing in the search neither sorts nor
 * counts folders again. The selection hangs on the filtered files, and the table's layout is kept
 * in local storage for each kind.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { useMemo, useState } from 'react';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useFileFolders, type UseFileFolders } from '../../../hooks/use-file-folders.ts';
import { toggled, useToggledIds } from '../../../lib/toggled.ts';
import {
  byExtension,
  byOrigin,
  filterFiles,
  groupFiles,
  kindLabel,
  mediaKind,
  type OriginFilter,
} from '../../../lib/workspace-files.ts';
import { useWorkspaceFiles } from '../use-workspace-files.ts';
import type { FilesKind } from '../views/list-controls.tsx';
import { readLayout, sortFiles, writeLayout, type TableLayout } from './table-layout.ts';

export type FilesGrouping = 'none' | 'kind' | 'origin';
export type FileBrowser = ReturnType<typeof useFileBrowser>;

export const ALL = 'all';
export const UNFILED = 'unfiled';
export const NO_FILTER = { search: '', origin: 'all' as OriginFilter, folder: ALL };

/**
 * Shared, so that an empty set keeps its identity between renders and what is memoised on it
 * stays.
 */
const NOTHING: ReadonlySet<string> = new Set();

function sortIntoFolders(files: WorkspaceFile[], { folders, folderOf }: UseFileFolders): Map<string, WorkspaceFile[]> {
  // Looking up thousands of paths is the dearest step before the first screen.
  if (folders.length === 0) return new Map([ALL, UNFILED].map((id) => [id, files]));
  const known = new Set(folders.map(({ id }) => id));
  // An assignment to a folder that no longer exists counts as unfiled.
  const byFolder = Map.groupBy(files, ({ path }) => (known.has(folderOf(path)!) ? folderOf(path)! : UNFILED));
  // Only folders with files have an entry, and UNFILED may lack one too, so readers must allow for
  // undefined.
  return byFolder.set(ALL, files);
}

/** A file that a filter hides leaves the selection: nothing unseen is moved. */
function useSelection(shown: WorkspaceFile[]) {
  const [selection, setSelection] = useState(NOTHING);
  // With three selected and two of them shown, 2 < 3 makes the selection stale.
  const isStale = useMemo(
    () => selection.size > 0 && shown.filter(({ path }) => selection.has(path)).length < selection.size,
    [shown, selection],
  );
  // Set while rendering, so React renders again before anything is drawn with the old selection.
  // It ends there: the new set holds shown paths only and is no longer stale.
  if (isStale) setSelection(new Set(shown.map(({ path }) => path).filter((path) => selection.has(path))));
  return { selection, setSelection, toggle: (path: string) => setSelection(new Set(toggled(selection, path))) };
}

function useTableLayout(storageKey: string) {
  const [layout, setLayout] = useState(() => readLayout(storageKey));
  const changeLayout = (change: Partial<TableLayout>) => {
    // Merged over the present layout: a change of the sorting alone leaves widths and order as
    // they are.
    setLayout({ ...layout, ...change });
    writeLayout(storageKey, { ...layout, ...change });
  };
  return { layout, changeLayout };
}

/** All that the three layouts share. `groups` is the order in which they draw, which a preview steps through. */
export function useFileBrowser(kind: FilesKind, isTable: boolean) {
  const { files: allFiles, load } = useWorkspaceFiles();
  const store = useFileFolders(useAppShellContext().activeWorkspaceId);
  const [wanted, setFilter] = useState(NO_FILTER);
  const [grouping, setGrouping] = useState<FilesGrouping>('none');
  const [collapsed, toggleGroup] = useToggledIds();
  const table = useTableLayout(kind);
  const { search, origin } = wanted;
  // A folder that has been deleted falls back to ALL, instead of leaving an empty list under a
  // chip that is gone.
  const folder =
    wanted.folder === UNFILED || store.folders.some(({ id }) => id === wanted.folder) ? wanted.folder : ALL;
  const files = useMemo(() => allFiles.filter(({ name }) => kind === 'files' || mediaKind(name)), [allFiles, kind]);
  const byFolder = useMemo(() => sortIntoFolders(files, store), [files, store]);
  const { sorting } = table.layout;
  // Only the table sorts by its columns; the other layouts pass an empty sorting and keep the
  // order of the list.
  const sorted = useMemo(
    () => sortFiles(byFolder.get(folder) ?? [], isTable ? sorting : []),
    [byFolder, folder, isTable, sorting],
  );
  const shown = useMemo(() => filterFiles(sorted, search, origin), [sorted, search, origin]);
  const groups = useMemo(
    () => groupFiles(shown, { none: undefined, kind: byExtension(kindLabel), origin: byOrigin() }[grouping]),
    [shown, grouping],
  );
  return {
    ...useSelection(shown),
    ...table,
    kind,
    load,
    files,
    shown,
    groups,
    store,
    grouping,
    setGrouping,
    collapsed: isTable ? collapsed : NOTHING,
    toggleGroup,
    // Counts before search and origin apply, so the numbers on the chips stand still while someone
    // types.
    countIn: (id: string) => byFolder.get(id)?.length ?? 0,
    filter: { search, origin, folder },
    changeFilter: (change: Partial<typeof NO_FILTER>) => setFilter({ ...wanted, ...change }),
  };
}
