/*
 * Shows one task in a drawer on the right, with its state, figures and subtasks and a way to its
 * chat. The parent holds the open task: passing one opens the drawer, and `onClose` asks for it to
 * be taken away. `Details` resolves the status and project ids through the lookups and leaves out
 * what has no entry or no value.
 */
import { Drawer, DrawerContent, DrawerTitle, IconButton } from '@velto/ui';
import { Clock, DollarSign, MessageSquare, Pencil, X, type LucideIcon } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { TASK_STARTED_TOAST } from '../../atoms/board.ts';
import { Button } from '../ui/button.tsx';
import { toast } from '../ui/toaster.tsx';
import { Age, formatCost, ModelChip, ProjectTag, StatusBadge, TaskMarks } from './chips/chips.tsx';
import { SubtaskRow } from './chips/subtasks.tsx';
import { useRunLabel } from './results/state-pills.tsx';
import type { KanbanTask, TaskActions, TaskLookups } from './types.ts';

interface TaskDetailsPanelProps {
  task: KanbanTask | undefined;
  lookups: TaskLookups;
  actions: TaskActions;
  onClose: () => void;
  /** The state of its run. */
  children?: ReactNode;
}

/**
 * Renders a `dt` and `dd` pair, so it belongs inside a `dl`.
 */
const Figure = ({ icon: Icon, label, children }: { icon: LucideIcon; label: string; children: ReactNode }) => (
  <div className="flex items-center justify-between py-1">
    <dt className="text-muted flex items-center gap-2">
      <Icon className="size-3.5" />
      {label}
    </dt>
    <dd>{children}</dd>
  </div>
);

function Details({ task, lookups, actions, children }: TaskDetailsPanelProps & { task: KanbanTask }) {
  const { t } = useTranslation();
  // The empty dependency list ties this to the mount of `Details`, that is to the opening of the
  // drawer. Moving to another task while it is open does not run it again.
  useEffect(() => toast.dismiss(TASK_STARTED_TOAST), []);
  // Missing figures become 0, and the checks below show a row only above 0, so an unknown cost and
  // a cost of nothing look alike: neither has a row.
  const { lastMessageAt = 0, messageCount = 0, costUsd = 0, subtasks, subtaskTotal } = task;
  const status = lookups.statusesById.get(task.statusId);
  const project = lookups.projectsById.get(task.projectId ?? '');
  const runLabel = useRunLabel(task);
  // The heading of the subtasks counts those listed against the total, if there is one: two listed
  // with a `subtaskTotal` of 5 give `2/5`, and without a total just `2`.
  return (
    <div className="flex flex-col gap-4 overflow-y-auto p-4">
      <div className="flex items-center gap-2">
        <TaskMarks isFlagged={task.isFlagged} />
        <DrawerTitle className="text-lg wrap-anywhere">{task.title}</DrawerTitle>
      </div>
      <div className="flex flex-wrap items-center gap-3">
        {status && <StatusBadge status={status} label={runLabel} />}
        {project && <ProjectTag project={project} />}
        <ModelChip model={task.model} />
      </div>
      <Button variant="outline" onClick={() => actions.onOpenChat?.(task.id)}>
        <MessageSquare />
        {t('kanban.openChat')}
      </Button>
      {children}
      <dl>
        {lastMessageAt > 0 && (
          <Figure icon={Clock} label={t('kanban.activity')}>
            <Age time={lastMessageAt} />
          </Figure>
        )}
        {messageCount > 0 && (
          <Figure icon={MessageSquare} label={t('kanban.messages')}>
            {messageCount}
          </Figure>
        )}
        {costUsd > 0 && (
          <Figure icon={DollarSign} label={t('kanban.cost')}>
            {formatCost(costUsd)}
          </Figure>
        )}
      </dl>
      {subtasks.length > 0 && (
        <section>
          <h3 className="mb-1 font-semibold">
            {t('kanban.subtasks')}{' '}
            <span className="text-faint">{subtaskTotal ? `${subtasks.length}/${subtaskTotal}` : subtasks.length}</span>
          </h3>
          {subtasks.map((subtask) => (
            <SubtaskRow key={subtask.id} subtask={subtask} onOpen={actions.onOpenChat} />
          ))}
        </section>
      )}
    </div>
  );
}

export function TaskDetailsPanel(props: TaskDetailsPanelProps) {
  const { task, actions, onClose } = props;
  const { t } = useTranslation();
  // This return has to stay below `useTranslation`, because React needs the same hooks in every
  // render, with or without a task.
  if (!task) return null;
  // The drawer is closed before the editor is asked for. `task` is the one of this render, so its
  // id still holds after `onClose`.
  const edit = () => {
    onClose();
    actions.onEditTask?.(task.id);
  };
  // `open` is fixed, so the drawer cannot close by itself: a dismissal reaches `onOpenChange`, and
  // the drawer goes when the parent passes no task.
  return (
    <Drawer open direction="right" onOpenChange={onClose}>
      <DrawerContent className="w-[460px] max-w-[92%]">
        <div className="border-line flex h-[42px] shrink-0 items-center border-b pr-2 pl-4">
          <span className="text-muted flex-1">{t('kanban.taskDetails')}</span>
          {actions.onEditTask && (
            <IconButton icon={<Pencil />} label={t('common.edit')} tooltip={false} onClick={edit} />
          )}
          <IconButton icon={<X />} label={t('common.close')} tooltip={false} onClick={onClose} />
        </div>
        <Details {...props} task={task} />
      </DrawerContent>
    </Drawer>
  );
}
