/*
 * Fills the menu of a task: editing, moving to another column, showing its chats, and below these
 * the general menu of its session. Editing and moving go out through `actions`, the jump to the
 * chats through the app shell. The task's id is also the key under which its session is looked up.
 */
import { StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { ArrowRightLeft, ListTree, Pencil } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { sessionMetaAtomFamily, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { SessionMenu } from '../../chat/session-menu/SessionMenu.tsx';
import { Submenu } from '../../entities/menu-parts.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { columnLabel } from '../model/placement.ts';
import type { KanbanColumnMeta, KanbanTask, TaskActions } from '../types.ts';

interface TaskMenuProps {
  task: KanbanTask;
  /**
   * All of them are listed in board order. The one the task stands in is disabled, not left out,
   * so the list looks the same for every task.
   */
  columns: readonly KanbanColumnMeta[];
  actions: TaskActions;
  onRename: (session: SessionMeta) => void;
}

/** Also the way to move a tile without dragging it. */
export function TaskMenu({ task, columns, actions, onRename }: TaskMenuProps) {
  const { t } = useTranslation();
  const { onJumpToTaskSessions } = useAppShellContext();
  // Read by subscription, so an open menu follows changes to the session. Without a session its
  // part is left out, and the entries above remain.
  const session = useAtomValue(sessionMetaAtomFamily(task.id));
  return (
    <>
      <MenuEntry icon={Pencil} label={t('kanban.editTask')} onClick={() => actions.onEditTask?.(task.id)} />
      <Submenu icon={<ArrowRightLeft />} label={t('kanban.moveTo')}>
        {columns.map((column) => (
          <StyledDropdownMenuItem
            key={column.id}
            disabled={column.id === task.column}
            onClick={() => actions.onMoveTask?.(task.id, column.id)}
          >
            {columnLabel(column, t)}
          </StyledDropdownMenuItem>
        ))}
      </Submenu>
      {task.taskSlug && (
        <MenuEntry icon={ListTree} label={t('kanban.showChats')} onClick={() => onJumpToTaskSessions(task.id)} />
      )}
      <StyledDropdownMenuSeparator />
      {session && <SessionMenu session={session} onRename={onRename} />}
    </>
  );
}
