import { stepRefs, type FlowSpec, type FlowStep } from '@velto/shared/flows/spec';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { filledOnly } from '../../../lib/filled-only.ts';
import { claimIds, dependencyIds, slugify, uid, withReferences, type GraphRow } from '../../../lib/step-graph.ts';
import { chainSteps } from './step-order.ts';
import { whenDraftFromString, whenDraftToString, type WhenDraft } from './when-draft.ts';

export interface EditorStep {
  uid: string;
  /** As it was loaded; prompts of other steps refer to it. */
  stepId?: string;
  title: string;
  prompt: string;
  model?: string;
  llmConnection?: string;
  permissionMode?: PermissionMode;
  sourceSlugs?: string[];
  skillSlugs?: string[];
  attachments?: string[];
  /** Uids, not step ids. */
  dependsOn: string[];
  when?: WhenDraft;
  outputs?: FlowStep['outputs'];
  /** Every field that the form doesn't hold, as it was. */
  extra?: Record<string, unknown>;
}

export interface FlowForm extends Pick<
  FlowSpec,
  'title' | 'description' | 'goal' | 'acceptance' | 'result' | 'ask' | 'cwd' | 'params' | 'outputs'
> {
  /** A new flow has none, and takes its id from the title. */
  fixedId?: string;
  projectId?: string;
  sourceSlugs?: string[];
  skillSlugs?: string[];
  defaultModel?: string;
  defaultConnection?: string;
  permissionMode?: PermissionMode;
  steps: EditorStep[];
  extra?: Record<string, unknown>;
}

const UNTITLED = 'Untitled flow';

export const blankForm = (stepTitle: string): FlowForm => ({
  title: '',
  description: '',
  steps: [{ uid: uid(), title: stepTitle, prompt: '', dependsOn: [] }],
});

function toEditorStep(step: FlowStep, uids: ReadonlyMap<string, string>): EditorStep {
  const {
    id,
    title = '',
    prompt,
    model,
    llmConnection,
    permissionMode,
    sources,
    skills,
    attachments,
    depends_on = [],
    when,
    outputs,
    ...extra
  } = step;
  return {
    uid: uids.get(id)!,
    stepId: id,
    title,
    prompt,
    model,
    llmConnection,
    permissionMode,
    sourceSlugs: sources,
    skillSlugs: skills,
    attachments,
    dependsOn: depends_on.flatMap((upstream) => uids.get(upstream) ?? []),
    when: when === undefined ? undefined : whenDraftFromString(when),
    outputs,
    // An empty list in the file keeps the flow's list from this step, so it is carried.
    extra: { ...extra, ...(sources?.length === 0 && { sources }), ...(skills?.length === 0 && { skills }) },
  };
}

export function specToForm(spec: FlowSpec): FlowForm {
  const {
    id,
    title,
    description,
    goal,
    acceptance,
    result,
    ask,
    project,
    cwd,
    sources,
    skills,
    defaults,
    params,
    outputs,
    steps,
    ...extra
  } = spec;
  const uids = new Map(steps.map((step) => [step.id, uid()]));
  return {
    fixedId: id,
    title,
    // Left empty it is the title, and has to follow a new one.
    description: description === title ? '' : description,
    goal,
    acceptance,
    result,
    ask,
    projectId: project,
    cwd,
    sourceSlugs: sources,
    skillSlugs: skills,
    defaultModel: defaults?.model,
    defaultConnection: defaults?.llmConnection,
    permissionMode: defaults?.permissionMode,
    params,
    outputs,
    steps: steps.map((step) => toEditorStep(step, uids)),
    extra,
  };
}

/** Steps that say nothing of their order run one after another, and the form shows that. */
export function openSpec(spec: FlowSpec): FlowForm {
  const form = specToForm(spec);
  const saysOrder = spec.steps.some((step) => step.depends_on || stepRefs(step).some(({ kind }) => kind === 'node'));
  return saysOrder ? form : { ...form, steps: chainSteps(form.steps) };
}

function toSpecStep(step: EditorStep, ids: ReadonlyMap<string, string>): Record<string, unknown> {
  const drawn = filledOnly({
    id: ids.get(step.uid),
    title: step.title.trim(),
    model: step.model,
    permissionMode: step.permissionMode,
    sources: step.sourceSlugs,
    skills: step.skillSlugs,
    attachments: step.attachments,
    llmConnection: step.llmConnection,
    depends_on: dependencyIds(step, ids),
    when: whenDraftToString(step.when),
    outputs: step.outputs,
  });
  return { ...step.extra, ...drawn, prompt: step.prompt };
}

const stepIds = (rows: readonly EditorStep[]) => claimIds(rows, ({ stepId }) => stepId, 'step');

export const graphOfSteps = (rows: readonly EditorStep[]): GraphRow[] =>
  withReferences(rows, stepIds(rows), ({ prompt, extra }) => stepRefs({ ...extra, prompt }));

function toSpecSteps(rows: EditorStep[]) {
  const ids = stepIds(rows);
  const steps = rows.map((row) => toSpecStep(row, ids));
  // Without the key anywhere, the engine would run them one after another.
  const isSideBySide = steps.length > 1 && !steps.some((step) => step.depends_on);
  return isSideBySide ? steps.with(0, { ...steps[0], depends_on: [] }) : steps;
}

/** Not yet validated. Nothing guesses a connection for a model: it could send a step to another account. */
export function buildFlowSpec(form: FlowForm): Record<string, unknown> {
  const title = form.title.trim() || UNTITLED;
  const defaults = filledOnly({
    model: form.defaultModel,
    llmConnection: form.defaultConnection,
    permissionMode: form.permissionMode,
  });
  const drawn = filledOnly({
    id: form.fixedId ?? (slugify(form.title) || 'untitled-flow'),
    title,
    description: form.description.trim() || title,
    goal: form.goal?.trim(),
    acceptance: form.acceptance?.map((criterion) => criterion.trim()).filter(Boolean),
    result: form.result?.trim(),
    ask: form.ask || undefined,
    project: form.projectId,
    cwd: form.cwd?.trim(),
    sources: form.sourceSlugs,
    skills: form.skillSlugs,
    defaults: Object.keys(defaults).length > 0 ? defaults : undefined,
    params: form.params,
    outputs: form.outputs,
  });
  return { ...form.extra, ...drawn, steps: toSpecSteps(form.steps) };
}
