/*
 * Holds the planner's sample data and the one rule about the order of its rows. A project id leads
 * to a flat list in which headings and tasks are mixed, and links and events point back to tasks
 * by `taskId`. The state tables supply labels and colours, and the task table also defines which
 * states a task may have.
 */
import { CloudAlert, CloudCheck, CloudOff, CloudUpload } from 'lucide-react';

/**
 * The keys are the source of the type of PlannerTask's `state`, so a new state is added here and
 * the type follows.
 */
export const TASK_STATES = {
  todo: { label: 'Todo', tone: 'text-faint' },
  in_progress: { label: 'In Progress', tone: 'text-info' },
  done: { label: 'Done', tone: 'text-success' },
  cancelled: { label: 'Cancelled', tone: 'text-destructive/70' },
};

/**
 * Some states share an icon or a tone, as `uploaded` and `remote_only` share CloudCheck, so
 * neither is enough alone to tell states apart; the label is. LINKS refers to these objects
 * directly, not by key.
 */
export const SYNC_STATES = {
  local_only: { label: 'Local only', Icon: CloudOff, tone: 'text-muted' },
  pending_upload: { label: 'Pending upload', Icon: CloudUpload, tone: 'text-info-ink' },
  uploaded: { label: 'Uploaded', Icon: CloudCheck, tone: 'text-success-ink' },
  remote_only: { label: 'Remote only', Icon: CloudCheck, tone: 'text-accent-ink' },
  unavailable: { label: 'Unavailable', Icon: CloudAlert, tone: 'text-info-ink' },
  upload_failed: { label: 'Upload failed', Icon: CloudAlert, tone: 'text-destructive-ink' },
};

/**
 * The `state` key is what marks a row as a task: code tests `'state' in row`, so a heading must
 * never be given one.
 */
export interface PlannerTask {
  id: string;
  title: string;
  state: keyof typeof TASK_STATES;
  due: string;
  notes: string;
}

/** A task belongs to the nearest heading above it, so the order of the rows is all there is to keep. */
export type PlannerRow = PlannerTask | { id: string; title: string };

/** Tasks that were dropped above every heading go to the heading that comes first. */
export function underHeadings(rows: PlannerRow[]): PlannerRow[] {
  // Moves the first heading to the front and leaves the other rows in order: [t1, h1, t2] becomes
  // [h1, t1, t2], which puts t1 under h1. Rows are compared by reference, so only that one object
  // is taken out. With no heading at all, the same array is returned unchanged.
  const first = rows.find((row) => !('state' in row));
  return first ? [first, ...rows.filter((row) => row !== first)] : rows;
}

const heading = (id: string, title: string) => ({ id, title });
const task = (id: string, title: string, state: PlannerTask['state'], due: string, notes = '') => ({
  id,
  title,
  state,
  due,
  notes,
});

/**
 * p1 and p3 have no list in ROWS_BY_PROJECT, so the board shows them as empty.
 */
export const PROJECTS = [
  { id: 'p1', name: 'Personal', hint: 'MacBook · my-workspace', memberCount: 1 },
  { id: 'p2', name: 'Planner V2', hint: 'MacBook · my-workspace', memberCount: 3 },
  { id: 'p3', name: 'Velto App', hint: 'Import mounted locally', memberCount: 4 },
  { id: 'p4', name: 'Markdown Samples', hint: 'Editor test fixtures', memberCount: 1 },
];

/**
 * Task ids are unique across projects, not just within one. The board keeps a single selected id
 * when the project changes, and a repeated id would select an unrelated task there.
 */
export const ROWS_BY_PROJECT: Record<string, PlannerRow[]> = {
  p2: [
    heading('h1', 'Today'),
    task('t1', 'Review the architecture', 'in_progress', 'Today', 'Keep the **core** portable.'),
    task('t2', 'Write the migration checklist', 'todo', 'Today'),
    heading('h2', 'Upcoming'),
    task('t3', 'Tune the dragging', 'done', 'Friday'),
    heading('h3', 'Later'),
    task('t4', 'Print view', 'cancelled', 'Someday'),
  ],
  p4: [
    heading('h4', 'Diagrams & Visuals'),
    task('t5', 'A flow chart', 'todo', 'Monday', '```mermaid\ngraph LR\n  Plan --> Run\n```'),
    heading('h5', 'Code & Math'),
    task('t6', 'A formula', 'todo', 'Tuesday', '```ts\nconst area = Math.PI * r ** 2;\n```\n\n$$A = \\pi r^2$$'),
    heading('h6', 'Long-form & Mixed'),
    task('t7', 'An outline', 'todo', 'Friday', '# Outline\n\n- First\n- Second\n\n> A quotation'),
  ],
};

const REVIEW = {
  title: 'Planner architecture review',
  updated: '5 min ago',
  summary:
    'Reviewed the split between a portable core and local integration; a database migration checklist is queued.',
};
const TUNING = {
  title: 'Drag interaction tuning',
  updated: '1 hour ago',
  summary: 'The board follows the same drag-and-drop path as the vertical sortable sample.',
};

/**
 * A task may have several links, as t1 does, or none. Two links can share one snapshot object: l1
 * and l3 both use REVIEW but differ in sync state.
 */
export const LINKS = [
  { id: 'l1', taskId: 't1', snapshot: REVIEW, sync: SYNC_STATES.uploaded },
  { id: 'l2', taskId: 't1', snapshot: TUNING, sync: SYNC_STATES.pending_upload },
  { id: 'l3', taskId: 't2', snapshot: REVIEW, sync: SYNC_STATES.unavailable },
];

/**
 * The detail pane uses `at` as the React key, so two events of one task need different times.
 */
export const EVENTS = [
  { taskId: 't1', type: 'task.created', at: 'Today · 18:12', actor: 'Ada', summary: 'Task created in Today heading' },
  {
    taskId: 't1',
    type: 'task.session_linked',
    at: 'Today · 18:20',
    actor: 'Ada',
    summary: 'Linked session snapshot s1',
  },
  { taskId: 't1', type: 'task.updated', at: 'Today · 18:27', actor: 'Ada', summary: 'Updated notes and due date' },
  {
    taskId: 't1',
    type: 'task.session_snapshot_updated',
    at: 'Today · 18:42',
    actor: 'Velto',
    summary: 'Refreshed snapshot summary',
  },
];
