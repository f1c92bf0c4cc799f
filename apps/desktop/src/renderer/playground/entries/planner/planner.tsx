/*
 * Draws a planner with three columns, projects, sortable rows and the chosen task, plus a separate
 * palette of sync states. The board owns all planner data in React state, seeded from the samples,
 * and the components below it only report choices, patches and drops through callbacks. Edits and
 * drops both end in `setRows`, which replaces the list of the current project. The open task isn't
 * stored but looked up by id on each render, so it follows every edit.
 */
import {
  cn,
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@velto/ui';
import { Calendar, Circle, CircleCheck, Ellipsis, History, Link, User } from 'lucide-react';
import { lazy, Suspense, useState, type ReactNode } from 'react';
import { Input } from '../../../components/ui/input.tsx';
import { ResizeLine } from '../../../components/ui/resize/resize-line.tsx';
import { SortableList } from '../../../components/ui/sortable/sortable-list.tsx';
import { entry } from '../../registry/entry.ts';
import {
  EVENTS,
  LINKS,
  PROJECTS,
  ROWS_BY_PROJECT,
  SYNC_STATES,
  TASK_STATES,
  underHeadings,
  type PlannerRow,
  type PlannerTask,
} from './planner-data.ts';

/**
 * `lazy` expects a module with a default export, so the named editor is wrapped in one. The import
 * starts when the editor is first rendered, which keeps its code out of the initial load.
 */
const NotesEditor = lazy(async () => ({ default: (await import('@velto/ui/editor')).TiptapMarkdownEditor }));

const HeadingRow = ({ title }: { title: string }) => (
  <div className="border-line mb-1 flex items-center justify-between border-b pl-2 font-semibold">
    {title}
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger>
        <IconButton data-no-dnd="true" tooltip={false} icon={<Ellipsis />} label={`Open ${title} menu`} />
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
  // Only 'done' has an icon of its own; the other states share the circle and differ by tone.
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

/**
 * Edits leave as patches holding just the changed field, and the board merges them into the row.
 * The notes editor takes its text as an initial value, so `key={task.id}` gives each task a new
 * editor; without it, the notes of the previous task could stay on screen. Typing doesn't change
 * the id, so the editor survives its own edits.
 */
function TaskPane({ task, onChange }: { task: PlannerTask; onChange: (patch: Partial<PlannerTask>) => void }) {
  // Suspense has no fallback: while the editor loads its place is empty, and the title, links and
  // events around it are still drawn.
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
          className="flex-none"
          initialMarkdown={task.notes}
          onChange={(notes) => onChange({ notes })}
        />
      </Suspense>
      {LINKS.filter(({ taskId }) => taskId === task.id).map(({ id, snapshot, sync }) => (
        <section key={id} className="ring-line rounded-lg p-3 ring-1">
          <div className="flex items-center gap-2">
            <Link className="size-3.5 shrink-0" />
            <h3 className="flex-1 truncate font-medium">{snapshot.title}</h3>
            <span className={cn('flex shrink-0 items-center gap-1 rounded-full bg-current/12 px-2 text-xs', sync.tone)}>
              <sync.Icon className="size-3" />
              {sync.label}
            </span>
          </div>
          <p className="text-muted">{snapshot.summary}</p>
          <p className="text-faint text-xs">Updated {snapshot.updated}</p>
        </section>
      ))}
      {EVENTS.filter(({ taskId }) => taskId === task.id).map(({ type, at, actor, summary }) => (
        <div key={at} className="text-sm">
          <p className="text-faint truncate">
            <History className="mr-1.5 inline size-3" />
            {at} · {actor} · <code className="font-mono text-xs">{type}</code>
          </p>
          <p className="text-muted pl-4.5">{summary}</p>
        </div>
      ))}
    </>
  );
}

/** `width` follows the pointer below the limit too, so that the sash waits there until the pointer is back. */
function Pane(props: { label: string; startWidth: number; minWidth: number; children: ReactNode }) {
  // Holds the raw width, which may fall below the minimum during a drag; the style clamps what is
  // shown. With a minimum of 160 and a start of 180, dragging 50 to the left stores 130 but shows
  // 160, and the pointer must come back 30 before the pane grows. Releasing stores the clamped
  // 160, so the next drag responds at once. The updater form adds each distance to the latest
  // width, even if several arrive before a render.
  const [width, setWidth] = useState(props.startWidth);
  return (
    <>
      <section
        aria-label={props.label}
        className="shrink-0 overflow-y-auto p-2"
        style={{ width: Math.max(props.minWidth, width) }}
      >
        {props.children}
      </section>
      <ResizeLine
        orientation="vertical"
        label={`Resize ${props.label}`}
        onResize={(distance) => setWidth((before) => before + distance)}
        onResizeEnd={() => setWidth((reached) => Math.max(props.minWidth, reached))}
      />
    </>
  );
}

/**
 * `|| undefined` removes the attribute from inactive projects. A value of false would be written
 * as aria-current="false", and the `aria-[current]` style matches on the attribute being there.
 */
const Projects = ({ activeId, onChoose }: { activeId: string; onChoose: (id: string) => void }) =>
  PROJECTS.map(({ id, name, hint, memberCount }) => (
    <button
      key={id}
      type="button"
      aria-current={id === activeId || undefined}
      className="hover:bg-fill-1 aria-[current]:bg-fill-2 block w-full rounded-md p-2 text-left"
      onClick={() => onChoose(id)}
    >
      <span className="flex items-center gap-1">
        <span className="flex-1 truncate">{name}</span>
        <User className="text-faint size-3" />
        <span className="text-faint text-xs">{memberCount}</span>
      </span>
      <span className="text-faint block truncate text-xs">{hint}</span>
    </button>
  ));

function PlannerBoard() {
  // Choosing a project leaves `taskId` alone. Going from p2 to p4 finds no t1 there, so the pane
  // asks for a task, and going back to p2 opens t1 again.
  const [projectId, setProjectId] = useState('p2');
  // Updates copy this record and never write into it, so the imported samples stay as they were
  // and a new mount starts from them.
  const [rowsByProject, setRowsByProject] = useState(ROWS_BY_PROJECT);
  const [taskId, setTaskId] = useState('t1');
  // Projects without a list, such as p1, fall back to an empty one, and the column says "No tasks
  // yet".
  const rows = rowsByProject[projectId] ?? [];
  // Builds on the record of the current render, so of two calls within one handler the second
  // would overwrite the first.
  const setRows = (next: PlannerRow[]) => setRowsByProject({ ...rowsByProject, [projectId]: next });
  // A drag moves the elements itself, so a list that disagrees with the drop has to be drawn anew.
  const [corrections, setCorrections] = useState(0);
  // The first row tells whether the order was corrected, since `underHeadings` moves nothing but
  // the first heading. Dropping t1 above h1 gives dropped[0] = t1 and next[0] = h1, so the counter
  // goes up, the list gets a new key and is mounted afresh. If the first row is already a heading,
  // or there are no headings, the two match and the list stays mounted.
  const drop = (dropped: PlannerRow[]) => {
    const next = underHeadings(dropped);
    if (next[0] !== dropped[0]) setCorrections(corrections + 1);
    setRows(next);
  };
  // This is the very object in `rows`, not a copy, which lets the selection mark and the patching
  // below compare with `===`. It is undefined when the id isn't in this project.
  const task = rows.filter((row) => 'state' in row).find(({ id }) => id === taskId);
  // Used for both the rows in the list and the overlay of a dragged row, so the two look alike.
  // The first row gets no top padding when it is a heading, since there is nothing above to
  // separate it from.
  const renderRow = (row: PlannerRow) =>
    'state' in row ? (
      <div data-row-key={`task:${row.id}`}>
        <TaskRow task={row} isSelected={row === task} onSelect={() => setTaskId(row.id)} />
      </div>
    ) : (
      <div data-row-key={`heading:${row.id}`} className={cn(row !== rows[0] && 'pt-3')}>
        <HeadingRow title={row.title} />
      </div>
    );
  // A patch replaces the open task with a merged copy and keeps every other row object. The id
  // stays the same, so the next render finds the copy and the task remains open.
  return (
    <div className="flex size-full">
      <Pane label="Projects" startWidth={180} minWidth={160}>
        <Projects activeId={projectId} onChoose={setProjectId} />
      </Pane>
      <Pane label="Tasks" startWidth={280} minWidth={240}>
        <SortableList
          key={corrections}
          items={rows}
          renderItem={renderRow}
          renderOverlay={(row) => (
            <div className="scale-[1.025] transition-transform duration-300 starting:scale-100">{renderRow(row)}</div>
          )}
          onReorder={drop}
        />
        {rows.length === 0 && <p className="text-faint p-2 text-center">No tasks yet</p>}
      </Pane>
      <div className="flex min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-4 *:shrink-0">
        {task ? (
          <TaskPane
            task={task}
            onChange={(patch) => setRows(rows.map((row) => (row === task ? { ...task, ...patch } : row)))}
          />
        ) : (
          <p className="text-faint m-auto">Choose a task</p>
        )}
      </div>
    </div>
  );
}

/**
 * Goes through every entry of SYNC_STATES, so a state added there appears here by itself. The
 * label is the React key and must be unique.
 */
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
    id: 'planner-things-board',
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
