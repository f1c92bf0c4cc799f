/*
 * Adds linked steps to a canvas as new blocks and edges, with a frame around two or more.
 * buildProcess checks and ranks the steps, gives each a block id and a place, and refuses a result
 * with a loop; it returns a new canvas and leaves the given one as it was. parseFanOutSubtasks and
 * fanOutSteps prepare such steps from a text that holds a list: one for each subtask, and a last
 * one that joins their answers.
 */
import { abstractName, chatNodeOf, findBlock } from './canvas.ts';
import { compact } from '../utils/compact.ts';
import { CLEARANCE_X, COLUMN_X, rightEdge, ROW_Y, topEdge } from './layout.ts';
import { hasCycle, rankSteps } from './order.ts';
import { settingsOf, type AirBlockSettings } from './settings.ts';
import type { AirBlock, AirCanvas } from './types.ts';

export interface ProcessStep extends AirBlockSettings {
  /** Only for `after`; the block gets an id of its own. */
  id: string;
  prompt: string;
  after?: string[];
  enabled?: boolean;
}

export interface BuildInput {
  canvas: AirCanvas;
  newId: () => string;
  now: number;
  /** Without them, connectors are not checked. */
  knownSources?: readonly string[];
}

/**
 * An empty `known` is still a list, so then any connector asked for is refused. The comparison
 * with undefined makes an empty slug count as missing too.
 */
export function checkSources(where: string, sources: string[] | undefined, known: BuildInput['knownSources']): void {
  const missing = known && sources?.find((slug) => !known.includes(slug));
  if (missing === undefined) return;
  throw new Error(`Air: ${where} asks for connector "${missing}", which this workspace does not have.`);
}

export function blockOfStep(
  { prompt, enabled = true, ...step }: Omit<ProcessStep, 'id'>,
  place: Pick<AirBlock, 'id' | 'x' | 'y' | 'createdAt'>,
): AirBlock {
  const sources = step.sources?.length ? step.sources : undefined;
  // An empty list counts as none. Standing after the spread, `sources` replaces what settingsOf
  // took from the step.
  const settings = { ...settingsOf(step), sources };
  return compact<AirBlock>({ ...place, prompt: prompt.trim(), enabled, status: 'idle', ...settings });
}

function checkSteps(steps: readonly ProcessStep[], knownSources: BuildInput['knownSources']): void {
  if (steps.length === 0) throw new Error('Air: a process needs at least one step.');
  const ids = new Set<string>();
  for (const { id, prompt } of steps) {
    if (!id.trim()) throw new Error('Air: every step needs an id.');
    if (ids.has(id)) throw new Error(`Air: two steps share the id "${id}".`);
    if (!prompt.trim()) throw new Error(`Air: step "${id}" has no prompt.`);
    ids.add(id);
  }
  // Needs a pass of its own, since a step may follow one that stands later in the list. Loops over
  // several steps get through here; buildProcess finds them at the end.
  for (const { id, after = [] } of steps) {
    for (const other of after) {
      if (!ids.has(other)) throw new Error(`Air: step "${id}" follows "${other}", which is not one of the steps.`);
      if (other === id) throw new Error(`Air: step "${id}" cannot follow itself.`);
    }
  }
  for (const { id, sources } of steps) checkSources(`step "${id}"`, sources, knownSources);
}

/** Lays the steps out in columns, to the right of everything and level with the block that they grow from. */
export function buildProcess(input: BuildInput & { steps: readonly ProcessStep[]; originBlockId?: string }): {
  canvas: AirCanvas;
  created: AirBlock[];
} {
  const { canvas, steps, originBlockId, newId, now } = input;
  checkSteps(steps, input.knownSources);
  const origin = originBlockId === undefined ? undefined : findBlock(canvas, originBlockId);
  // A block of a chat node is seen where that stands.
  const anchor = origin && (chatNodeOf(canvas, origin.id) ?? origin);
  const baseX = Math.max(anchor?.x ?? 0, rightEdge(canvas)) + CLEARANCE_X;
  const baseY = anchor?.y ?? topEdge(canvas);
  const ranks = rankSteps(steps);
  // All ids are made before the first edge, so that an edge can lead from a step later in the
  // list.
  const blockIds = new Map(steps.map(({ id }) => [id, newId()]));
  const blockIdOf = (stepId: string) => blockIds.get(stepId) as string;

  const created = steps.map((step) => {
    const rank = ranks.get(step.id) ?? 0;
    const column = steps.filter(({ id }) => ranks.get(id) === rank);
    // Centres the column on `baseY`: with ROW_Y at 680, two steps stand at -340 and +340 from it,
    // three at -680, 0 and +680.
    const y = baseY + (column.indexOf(step) - (column.length - 1) / 2) * ROW_Y;
    return blockOfStep(step, { id: blockIdOf(step.id), x: baseX + rank * COLUMN_X, y, createdAt: now });
  });
  const edges = steps.flatMap(({ id, after = [] }) => {
    // A step that follows nothing is fed by the origin, if there is one; the others reach it
    // through their feeders. The Set keeps a step named twice in `after` from giving two edges.
    const feeders = after.length === 0 && origin ? [origin.id] : [...new Set(after)].map(blockIdOf);
    return feeders.map((from) => ({ from, to: blockIdOf(id) }));
  });
  const next = {
    ...canvas,
    blocks: [...canvas.blocks, ...created],
    edges: [...canvas.edges, ...edges],
    updatedAt: now,
  };
  if (created.length > 1) {
    const frames = canvas.frames ?? [];
    const name = abstractName(frames.map((frame) => frame.name ?? ''));
    next.frames = [...frames, { id: newId(), blockIds: [...blockIds.values()], tone: 'accent', name, createdAt: now }];
  }
  // Looks at the whole canvas, new edges included: two steps that follow each other pass
  // checkSteps and fail here.
  if (hasCycle(next)) throw new Error('Air: those steps would form a loop — a block cannot end up feeding itself.');
  return { canvas: next, created };
}

function parseList(text: string): unknown[] {
  try {
    // Reads from the first `[` to the last `]`, so that words around the list do not matter.
    // Without brackets the slice is empty, and the parse error leads to an empty list.
    const list: unknown = JSON.parse(text.slice(text.indexOf('['), text.lastIndexOf(']') + 1));
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/**
 * Keeps the first spelling of each subtask and skips what is not text: `["Plan", "plan ", 3]`
 * gives only `Plan`.
 */
export function parseFanOutSubtasks(text: string, cap = 5): string[] {
  const subtasks = new Map<string, string>();
  for (const element of parseList(text)) {
    const subtask = typeof element === 'string' ? element.trim() : '';
    if (subtask && !subtasks.has(subtask.toLowerCase())) subtasks.set(subtask.toLowerCase(), subtask);
  }
  // A negative cap would make `slice` count from the end, so it is raised to 0.
  return [...subtasks.values()].slice(0, Math.max(cap, 0));
}

const SYNTHESIS =
  'Synthesise the sub-answers above into one complete, coherent answer to the original request. ' +
  'Integrate their findings — do not restate the sub-tasks.';

/**
 * Two subtasks give three steps. The two have no `after`, so buildProcess puts them in the first
 * column, and the joining step, which follows both, in the second.
 */
export function fanOutSteps(
  originPrompt: string,
  subtasks: readonly string[],
  newLocalId: () => string,
  routing: { subtaskModel?: string; synthesisModel?: string; llmConnection?: string } = {},
): ProcessStep[] {
  const { subtaskModel, synthesisModel, llmConnection } = routing;
  const steps = subtasks.map((prompt) => compact({ id: newLocalId(), prompt, model: subtaskModel, llmConnection }));
  const prompt = `${SYNTHESIS}\n\nOriginal request:\n${originPrompt}`;
  const after = steps.map(({ id }) => id);
  return [...steps, compact({ id: newLocalId(), prompt, after, model: synthesisModel, llmConnection })];
}
