import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import {
  isJoinKind,
  MAX_REPAIR_ATTEMPTS_CAP,
  nodeRefs,
  PERMISSION_MODES,
  type TaskNode,
  type TaskSpec,
} from '@velto/shared/tasks/spec';
import { filledOnly } from '../../../lib/filled-only.ts';
import { claimIds, dependencyIds, slugify, uid, withReferences, type GraphRow } from '../../../lib/step-graph.ts';
import { quickAddNodeId } from '../model/subtask-rows.ts';

export interface EditorSubtask {
  uid: string;
  /** Carried from the spec: prompts and sessions refer to it, so it never follows the title. */
  nodeId?: string;
  title: string;
  prompt: string;
  model?: string;
  llmConnection?: string;
  dependsOn: string[];
  /** What the form doesn't draw (gates, loops, guards), written back as it was. */
  extra?: Partial<TaskNode>;
}

export interface SpecForm {
  title: string;
  goal: string;
  acceptanceCriteria: string;
  /** As typed; empty for the runner's default. */
  maxRepairs: string;
  projectId: string;
  /** Choosing no project keeps this one. */
  boundProjectId?: string;
  orchModel: string;
  orchConnection?: string;
  permissionMode?: PermissionMode;
  cwd: string;
  sourceSlugs: string[];
  skillSlugs: string[];
  subtasks: EditorSubtask[];
  /** The slug of a saved task, which a new title must not change. */
  fixedId?: string;
  /** The task's file as it was read, by which a change from elsewhere is noticed. */
  fileText?: string;
  extra?: Partial<TaskSpec>;
}

type Connections = ReadonlyMap<string, string>;

export const EMPTY_FORM: SpecForm = {
  title: '',
  goal: '',
  acceptanceCriteria: '',
  maxRepairs: '',
  projectId: '',
  orchModel: '',
  cwd: '',
  sourceSlugs: [],
  skillSlugs: [],
  subtasks: [],
};

export const newSubtask = (): EditorSubtask => ({ uid: uid(), title: '', prompt: '', dependsOn: [] });
const needsPrompt = ({ extra }: EditorSubtask): boolean => (extra?.kind ?? 'session') === 'session';
export const lacksPrompt = (row: EditorSubtask): boolean => needsPrompt(row) && !row.prompt.trim();

export function quickAddChildToSubtask(child: {
  id: string;
  title: string;
  model?: string;
  llmConnection?: string;
}): EditorSubtask {
  const { id, title, model, llmConnection } = child;
  return { ...newSubtask(), nodeId: quickAddNodeId(id), title, prompt: title, model, llmConnection };
}

export function specToSubtasks(nodes: readonly TaskNode[]): EditorSubtask[] {
  const uids = new Map(nodes.map(({ id }) => [id, uid()]));
  return nodes.map(({ id, title, prompt = '', model, llmConnection, depends_on = [], ...extra }) => ({
    uid: uids.get(id)!,
    nodeId: id,
    title: title || id,
    prompt,
    model,
    llmConnection,
    dependsOn: depends_on.flatMap((upstream) => uids.get(upstream) ?? []),
    extra,
  }));
}

export function specToForm(spec: TaskSpec): SpecForm {
  const {
    id,
    title,
    goal,
    acceptance_criteria,
    max_iterations,
    project,
    cwd,
    sources,
    skills,
    defaults,
    nodes,
    ...extra
  } = spec;
  return {
    title,
    goal,
    acceptanceCriteria: acceptance_criteria ?? '',
    maxRepairs: String(max_iterations ?? ''),
    projectId: project ?? '',
    orchModel: defaults?.model ?? '',
    orchConnection: defaults?.llmConnection,
    permissionMode: defaults?.permissionMode,
    cwd: cwd ?? '',
    sourceSlugs: sources ?? [],
    skillSlugs: skills ?? [],
    subtasks: specToSubtasks(nodes),
    fixedId: id,
    extra,
  };
}

/** An agent writes the plan, and gives nobody more rights than the user chose. */
function withinMode(mode: PermissionMode | undefined, chosen: PermissionMode = 'allow-all') {
  return mode && PERMISSION_MODES.indexOf(mode) <= PERMISSION_MODES.indexOf(chosen) ? mode : undefined;
}

const PLANNED_TEXTS = ['title', 'goal', 'acceptanceCriteria', 'maxRepairs'] as const;

/**
 * What the user has written or chosen holds, and so does where the task works; the plan fills in the rest. Texts of the
 * plan before, which the user has left as they were, go with it.
 */
export function takePlan(form: SpecForm, spec: TaskSpec, before?: TaskSpec): SpecForm {
  const nodes = spec.nodes.map(({ permissionMode, ...node }) => {
    const allowed = withinMode(permissionMode, form.permissionMode);
    return allowed ? { ...node, permissionMode: allowed } : node;
  });
  const plan = specToForm({ ...spec, nodes });
  const last = before && specToForm(before);
  const texts = PLANNED_TEXTS.map((name) => {
    const isOwn = form[name].trim() && form[name] !== last?.[name];
    return [name, isOwn ? form[name] : plan[name]];
  });
  const { model = form.orchModel, llmConnection } = spec.defaults ?? {};
  const permissionMode = withinMode(spec.defaults?.permissionMode, form.permissionMode) ?? form.permissionMode;
  const orchConnection = llmConnection ?? (model === form.orchModel ? form.orchConnection : undefined);
  return {
    ...form,
    ...Object.fromEntries(texts),
    subtasks: plan.subtasks,
    permissionMode,
    orchConnection,
    orchModel: model,
    extra: { ...form.extra, ...plan.extra },
  };
}

function repairsOf(text: string): number | undefined {
  if (!text.trim() || !Number.isFinite(Number(text))) return undefined;
  return Math.min(Math.max(Math.floor(Number(text)), 0), MAX_REPAIR_ATTEMPTS_CAP);
}

const nodeIds = (rows: readonly EditorSubtask[]) => claimIds(rows, ({ nodeId }) => nodeId, 'node');

export const graphOfSubtasks = (rows: readonly EditorSubtask[]): GraphRow[] =>
  withReferences(rows, nodeIds(rows), ({ prompt, extra }) => nodeRefs({ ...extra, prompt }));

const outputOf = (nodeId: string | undefined): string => `\${nodes.${nodeId}.output}`;

/** What a row waits for and is told nothing of: nothing but its prompt passes on the result. */
export function untoldResults(
  rows: readonly EditorSubtask[],
  row: EditorSubtask,
): { uid: string; reference: string }[] {
  if (isJoinKind(row.extra?.kind ?? 'session')) return [];
  const ids = nodeIds(rows);
  const told = nodeRefs({ ...row.extra, prompt: row.prompt }).map((ref) => ref.kind === 'node' && ref.nodeId);
  return row.dependsOn
    .filter((uid) => ids.has(uid) && !told.includes(ids.get(uid)!))
    .map((uid) => ({ uid, reference: outputOf(ids.get(uid)) }));
}

/** The other row keeps its id from now on, whatever becomes of its title. */
export function tellResult(rows: readonly EditorSubtask[], rowUid: string, upstream: string): EditorSubtask[] {
  const nodeId = nodeIds(rows).get(upstream);
  return rows.map((row) => {
    if (row.uid === upstream) return { ...row, nodeId };
    return row.uid === rowUid ? { ...row, prompt: `${row.prompt}\n\n${outputOf(nodeId)}`.trimStart() } : row;
  });
}

function buildNodes(rows: EditorSubtask[], modelToConnection: Connections) {
  const ids = nodeIds(rows);
  return rows.map((row) => ({
    ...filledOnly({
      id: ids.get(row.uid),
      title: row.title.trim(),
      model: row.model,
      llmConnection: row.llmConnection ?? modelToConnection.get(row.model ?? ''),
      depends_on: dependencyIds(row, ids),
      prompt: row.prompt,
    }),
    ...row.extra,
  }));
}

export function buildSpec(form: SpecForm, modelToConnection: Connections): Record<string, unknown> {
  const title = form.title.trim() || 'Untitled task';
  const defaults = filledOnly({
    model: form.orchModel,
    llmConnection: form.orchConnection ?? modelToConnection.get(form.orchModel),
    permissionMode: form.permissionMode,
  });
  const settings = filledOnly({
    id: form.fixedId || slugify(form.title) || 'untitled-task',
    title,
    goal: form.goal.trim() || title,
    acceptance_criteria: form.acceptanceCriteria.trim(),
    max_iterations: repairsOf(form.maxRepairs),
    project: form.projectId || form.boundProjectId,
    cwd: form.cwd.trim(),
    sources: form.sourceSlugs,
    skills: form.skillSlugs,
    defaults: Object.keys(defaults).length > 0 ? defaults : undefined,
  });
  return { ...settings, ...form.extra, nodes: buildNodes(form.subtasks, modelToConnection) };
}
