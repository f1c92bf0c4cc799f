/*
 * Registers the kanban previews with the playground: the whole board, a single tile, the task
 * window and the task editor. Each entry ties a preview to its controls, to variants that preset
 * some of its props, and to notes that explain both. Where a preview keeps a prop outside itself,
 * such as the board's view or the tile's expansion, an event turns the callback's argument into a
 * new value for that prop. The window takes no controls: its props are built once from the live
 * sample task.
 */
import { entry } from '../../registry/entry.ts';
import { HAIKU, LIVE_TASK, mockStatuses, OPUS, SONNET } from '../../samples/board.ts';
import { KanbanViewPreview, TaskTilePreview } from './board-previews.tsx';
import { buildTaskWindowProps } from './task-windows.ts';
import { TaskChatPreview } from './TaskChatPreview.tsx';
import { TaskEditorPreview } from './TaskEditorPreview.tsx';

const category = 'Kanban';
/**
 * Shared by the board and the tile, so both offer the same choices. The keys are the labels shown
 * and the values are what the prop receives; `as const` keeps those values as literals and not as
 * plain strings.
 */
const treatment = { options: { 'Stripe + tint': 'stripe-tint', 'Stripe only': 'stripe' } } as const;

/**
 * Notes are keyed by the name of a control or of a variant, so renaming either means renaming its
 * note. An empty variant such as `Board view` shows the defaults unchanged. The tile's status
 * options are built from `mockStatuses`, label to id, so they follow that list, but the preset
 * `in-progress` and the variant's `needs-review` are written out and must remain ids found there.
 */
export const entries = [
  entry(KanbanViewPreview, {
    id: 'kanban-board',
    name: 'Kanban Board',
    category,
    layout: 'full',
    description:
      'The 3-column board (ToDo / In Progress / Done) with the List⇄Board toggle in the All-Tasks header. Tiles place by column, independent from their status badge. Clicking a tile — or any spawned subtask row — opens that session in a (simulated) separate window; the "+ Add subtask" composer creates a pending subtask, and the Play (▶) button on a tile dispatches all pending subtasks to the orchestrator.',
    controls: { view: { options: { Board: 'board', List: 'list', Table: 'table' } }, treatment },
    events: { onViewChange: (_, view) => ({ view }) },
    variants: {
      'Board view': {},
      'Board · stripe only': { treatment: 'stripe' },
      'List view': { view: 'list' },
      'Table view': { view: 'table' },
    },
    notes: {
      view: 'Which view the All-Sessions header toggle starts on',
      treatment: 'How a tile shows its project color',
      'Board view': 'Default 3-column board',
      'Board · stripe only': 'Project color as a stripe without tint',
    },
  }),
  entry(TaskTilePreview, {
    id: 'kanban-task-tile',
    name: 'Task Tile (anatomy)',
    category,
    description:
      'A single parent-session tile: project color, status badge (independent from column), orchestrator model, a collapsable auto-routed subtask list, an inline "+ Add subtask" composer (type a title → Add → creates a pending subtask), and a Play (▶) button that dispatches all pending subtasks.',
    controls: {
      subtasksExpanded: true,
      statusId: { options: Object.fromEntries(mockStatuses.map(({ id, label }) => [label, id])), value: 'in-progress' },
      treatment,
      model: { options: { 'Opus 4.7': OPUS, 'Sonnet 4.6': SONNET, 'Haiku 4.5': HAIKU } },
    },
    events: { onExpandedChange: (_, subtasksExpanded) => ({ subtasksExpanded }) },
    variants: { Expanded: {}, Collapsed: { subtasksExpanded: false }, 'Needs Review': { statusId: 'needs-review' } },
    notes: {
      subtasksExpanded: 'Expand the spawned-subtask list',
      statusId: 'Status badge — independent from the board column',
      treatment: 'Project color treatment',
      model: 'Orchestrator model for the parent task',
      Expanded: 'Subtasks visible',
      Collapsed: 'Subtasks hidden',
      'Needs Review': 'Needs-review badge (would sit in In Progress)',
    },
  }),
  entry(TaskChatPreview, {
    id: 'kanban-task-window',
    name: 'Task Window (chat-only)',
    category,
    layout: 'full',
    description:
      'The focused task window body: title bar, transcript showing Task mode acting as an orchestrator that spawns best-fit-model subtasks, and an input bar. No board, no sidebar.',
    sample: buildTaskWindowProps(LIVE_TASK),
  }),
  entry(TaskEditorPreview, {
    id: 'task-editor',
    name: 'Task Editor',
    category,
    layout: 'full',
    description:
      'The full-pane editor behind the board\'s "Add Task". Generate lets the orchestrator draft the subtasks from a goal; Manual has them written by hand. Nothing is saved or run here.',
    controls: { mode: { options: { Generate: 'generate', Manual: 'manual' } } },
    events: { onClose: 'log' },
    variants: { Generate: { mode: 'generate' }, Manual: { mode: 'manual' } },
    notes: {
      mode: 'Starting mode',
      Generate: 'AI drafts the subtasks from the goal at run time — no manual list',
      Manual: 'Author the subtasks by hand',
    },
  }),
];
