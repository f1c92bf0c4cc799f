/*
 * Gives the board its columns and the actions that fit them. Without a project these are the
 * built-in columns, whose drop statuses live in an atom; with one they are the project's own list,
 * and each change saves that whole list. A saved list is shown at once from local state, until the
 * project object is replaced or the save fails.
 */
import type { KanbanColumnDef, ProjectConfig } from '@velto/shared/projects/types';
import { useAtom } from 'jotai';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanColumnStatusAtom } from '../../atoms/board.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { PROJECT_COLOR_PALETTE } from '../../lib/theme/project-colors.ts';
import { showFailure } from '../ui/show-failure.ts';
import { KANBAN_COLUMNS } from './model/placement.ts';
import type { ColumnActions, KanbanColumnMeta } from './types.ts';

/** With a project, its own columns. */
export function useBoardColumns(workspaceId: string, project: ProjectConfig | undefined) {
  const { t } = useTranslation();
  const [dropStatuses, setDropStatuses] = useAtom(kanbanColumnStatusAtom);
  // One click can end a renaming and choose a colour; the second change must build on the first.
  const [sent, setSent] = useState<{ project: ProjectConfig; kanbanColumns: KanbanColumnDef[] }>();
  return useMemo((): { columns: KanbanColumnMeta[]; columnActions: ColumnActions } => {
    const builtIn = KANBAN_COLUMNS.map((column) => ({ ...column, dropStatusId: dropStatuses[column.id] || undefined }));
    // Built-in columns can't be renamed, removed or added to, so the drop status is the one action
    // given.
    if (!project) {
      const onSelectDropStatus = (id: string, statusId: string) => setDropStatuses({ ...dropStatuses, [id]: statusId });
      return { columns: builtIn, columnActions: { onSelectDropStatus } };
    }
    // The copies keep their ids, since runs move tiles to "in-progress" and "done".
    const copies = builtIn.map(({ labelKey, ...column }) => ({ ...column, name: t(labelKey) }));
    // The list just sent counts only for the very project object it was made from; once a new
    // object arrives, that one's columns are used.
    const { kanbanColumns: latest } = sent?.project === project ? sent : project;
    // An empty list falls back to the copies too, so removing the last column brings the built-in
    // ones back.
    const own: KanbanColumnDef[] = latest?.length ? latest : copies;
    const save = (kanbanColumns: KanbanColumnDef[]) => {
      setSent({ project, kanbanColumns });
      // The list that the change was built on goes along as the last argument. For a project
      // without columns that is the copies, and the first save stores them under their names in
      // the current language.
      desktopApi()
        .updateProject(workspaceId, project.slug, { kanbanColumns }, { kanbanColumns: own })
        .catch((failure) => {
          setSent(undefined);
          showFailure(failure);
        });
    };
    const update = (id: string, patch: Partial<KanbanColumnDef>) =>
      save(own.map((column) => (column.id === id ? { ...column, ...patch } : column)));
    // Colours go round the palette: with 10 colours and 12 columns, 12 % 10 picks index 2.
    const color = PROJECT_COLOR_PALETTE[own.length % PROJECT_COLOR_PALETTE.length];
    const columnActions: ColumnActions = {
      onUpdateColumn: update,
      onSelectDropStatus: (id, statusId) => update(id, { dropStatusId: statusId || undefined }),
      onRemoveColumn: (id) => save(own.filter((column) => column.id !== id)),
      onAddColumn: () => save([...own, { id: crypto.randomUUID(), name: t('kanban.column.new'), color }]),
    };
    return { columns: own, columnActions };
  }, [workspaceId, project, sent, dropStatuses, setDropStatuses, t]);
}
