import {
  cn,
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@velto/ui';
import { Calendar, Circle, CircleCheck, Ellipsis, Link } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { Input } from '../../../components/ui/input.tsx';
import { ResizablePanelGroup } from '../../../components/ui/resize/resizable-panel-group.tsx';
import { SortableList } from '../../../components/ui/sortable/sortable-list.tsx';
import { entry } from '../../registry/entry.ts';
import {
  EVENTS,
  LINKS,
  PROJECTS,
  ROWS_BY_PROJECT,
  SYNC_STATES,
  TASK_STATES,
  type PlannerRow,
  type PlannerTask,
} from './planner-data.ts';

const NotesEditor = lazy(async () => ({ default: (await import('@velto/ui/editor')).TiptapMarkdownEditor }));

const HeadingRow = ({ title }: { title: string }) => (
  <div className="border-line mb-1 flex items-center justify-between border-b pt-3 font-semibold">
    {title}
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger>
        <IconButton data-no-dnd="true" tooltip={false} label={`Open ${title} menu`}>
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end">
        {['Rename section', 'Add task below', 'Delete section'].map((label) => (
          <StyledDropdownMenuItem key={label}>{label}</StyledDropdownMenuItem>
        ))}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  </div>
);

function TaskRow({ task, isSelected, onSelect }: { task: PlannerTask; isSelected: boolean; onSelect: () => void }) {
  const Icon = task.state === 'done' ? CircleCheck : Circle;
  return (
    <button
      type="button"
      className={cn(
        'flex w-full items-center gap-2 rounded-md p-2 text-left transition-shadow duration-300',
        isSelected && 'bg-paper shadow-sm',
      )}
      onClick={onSelect}
    >
      <Icon className={cn('size-4 shrink-0', TASK_STATES[task.state].tone)} />
      <span className={cn('flex-1 truncate', task.state === 'done' && 'text-faint line-through')}>{task.title}</span>
      <span className="text-faint text-xs">{task.due}</span>
    </button>
  );
}

function TaskPane({ task, onChange }: { task: PlannerTask; onChange: (patch: Partial<PlannerTask>) => void }) {
  return (
    <>
      <Input aria-label="Title" value={task.title} onChange={({ target }) => onChange({ title: target.value })} />
      <p className="text-muted">
        {TASK_STATES[task.state].label} · {task.due}
      </p>
      <Suspense>
        <NotesEditor
          key={task.id}
          label="Notes"
          initialMarkdown={task.notes}
          onChange={(notes) => onChange({ notes })}
        />
      </Suspense>
      {LINKS.filter(({ taskId }) => taskId === task.id).map(({ id, snapshot, sync }) => (
        <section key={id} className="ring-line rounded-lg p-3 ring-1">
          <div className="flex items-center gap-2">
            <Link className="size-3.5 shrink-0" />
            <h3 className="flex-1 truncate font-medium">{snapshot.title}</h3>
            <span className={cn('flex items-center gap-1 rounded-full bg-current/12 px-2 text-xs', sync.tone)}>
              <sync.Icon className="size-3" />
              {sync.label}
            </span>
          </div>
          <p className="text-muted">{snapshot.summary}</p>
          <p className="text-faint text-xs">Updated {snapshot.updated}</p>
        </section>
      ))}
      {EVENTS.filter(({ taskId }) => taskId === task.id).map(({ at, actor, summary }) => (
        <p key={at} className="text-muted text-sm">
          {at} · {actor}: {summary}
        </p>
      ))}
    </>
  );
}

function PlannerBoard() {
  const [projectId, setProjectId] = useState('p2');
  const [rowsByProject, setRowsByProject] = useState(ROWS_BY_PROJECT);
  const [taskId, setTaskId] = useState<string>();
  const [sizes, setSizes] = useState([22, 36, 42]);
  const rows = rowsByProject[projectId] ?? [];
  const setRows = (next: PlannerRow[]) => setRowsByProject({ ...rowsByProject, [projectId]: next });
  const task = rows.filter((row) => 'state' in row).find(({ id }) => id === taskId);
  const renderRow = (row: PlannerRow) =>
    'state' in row ? (
      <TaskRow task={row} isSelected={row === task} onSelect={() => setTaskId(row.id)} />
    ) : (
      <HeadingRow title={row.title} />
    );
  return (
    <ResizablePanelGroup label="Resize" sizes={sizes} minSize={18} onSizesChange={setSizes} className="h-full w-full">
      <div className="p-2">
        {PROJECTS.map(({ id, name, hint, memberCount }) => (
          <button
            key={id}
            type="button"
            className={cn('block w-full rounded-md p-2 text-left', id === projectId && 'bg-fill-2')}
            onClick={() => setProjectId(id)}
          >
            {name}
            <span className="text-faint block truncate text-xs">
              {hint} · {memberCount}
            </span>
          </button>
        ))}
      </div>
      <SortableList className="px-3" items={rows} renderItem={renderRow} onReorder={setRows} />
      <div className="flex h-full flex-col gap-3 overflow-y-auto p-4">
        {task ? (
          <TaskPane
            task={task}
            onChange={(patch) => setRows(rows.map((row) => (row === task ? { ...task, ...patch } : row)))}
          />
        ) : (
          <p className="text-faint m-auto">Choose a task</p>
        )}
      </div>
    </ResizablePanelGroup>
  );
}

const PlannerSyncStatePalette = () => (
  <div className="grid w-[820px] max-w-full grid-cols-2 gap-3">
    <h3 className="col-span-2 flex items-center gap-2 font-semibold">
      <Calendar className="size-4" />
      Sync States (task_session_links_local)
    </h3>
    {Object.values(SYNC_STATES).map(({ label, Icon, tone }) => (
      <div key={label} className="ring-line rounded-lg p-3 ring-1">
        <p className="flex items-center gap-2 font-medium">
          <Icon className={cn('size-4', tone)} />
          {label}
        </p>
        <p className="text-muted text-sm">
          Snapshot card always visible; live session resolution is optional enhancement.
        </p>
      </div>
    ))}
  </div>
);

export const entries = [
  entry(PlannerBoard, {
    id: 'planner-board',
    name: 'Planner Board',
    category: 'Planner',
    layout: 'full',
    description: 'Headings and tasks in one list, sorted like the vertical sortable sample.',
  }),
  entry(PlannerSyncStatePalette, {
    id: 'planner-sync-palette',
    name: 'Planner Sync Palette',
    category: 'Planner',
    description: 'Visual language for task_session_links_local sync states.',
  }),
];
