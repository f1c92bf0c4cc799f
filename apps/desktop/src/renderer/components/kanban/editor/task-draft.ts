/*
 * Holds a task while it is written and takes it through generating, saving and running. The state
 * sits in one jotai atom that the components read, and changes go through update, which also keeps
 * or drops the draft among the unsaved forms. A generated plan leaves a hidden session behind that
 * the draft owns until a save adopts it or dispose deletes it. Submitting checks the form, writes
 * the file, and only then starts a run, so a failed run leaves a saved task that the next try
 * edits.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { TaskCreateResult, TaskGenerateResult, ValidationDto } from '@velto/shared/protocol/tasks';
import { DEFERRED_NODE_KINDS, type TaskSpec } from '@velto/shared/tasks/spec';
import { atom, type createStore } from 'jotai';
import { TASK_STARTED_TOAST } from '../../../atoms/board.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { describeFirstError } from '../../../lib/text/first-error.ts';
import { getUnsavedForm, keepForm } from '../../../lib/unsaved-forms.ts';
import { confirmOverwrite } from '../../ui/confirm.ts';
import { toast } from '../../ui/toaster.tsx';
import { discardDraft, requestPlan } from './request-plan.ts';
import { buildSpec, lacksPrompt, takePlan, type SpecForm } from './task-spec-form.ts';
import { failWith } from '../../ui/show-failure.ts';

export interface DraftState {
  form: SpecForm;
  /** The task's orchestrator, once there is one. */
  sessionId?: string;
  mode: 'generate' | 'manual';
  /**
   * Decides in update whether the draft is kept as unsaved, and in the editor whether Cancel asks
   * first.
   */
  isChanged?: boolean;
  /** Set by a refused save: from then on the fields say what they lack. */
  showsProblems?: boolean;
  isSaving?: boolean;
  /**
   * Present while a plan is awaited; aborting it ends the wait.
   */
  generation?: AbortController;
}

/**
 * Returns the translation key of the first thing missing, in the order title, subtasks, prompts,
 * or undefined when the form can be saved.
 */
function problemOf({ title, subtasks }: SpecForm): string | undefined {
  if (!title.trim()) return 'tasks.toastNeedTitle';
  if (subtasks.length === 0) return 'tasks.toastNeedSubtask';
  return subtasks.some(lacksPrompt) ? 'tasks.toastNeedPrompt' : undefined;
}

function warnOfDeferredFeatures({ nodes }: TaskSpec): void {
  // Two nodes of the same deferred kind are named once, as the Set below removes repeats.
  const names = nodes.map(({ kind }) => kind).filter((kind) => DEFERRED_NODE_KINDS.includes(kind));
  if (names.length === 0) return;
  const description = i18n.t('tasks.toastDeferredFeaturesDesc', { features: [...new Set(names)].join(', ') });
  toast.warning(i18n.t('tasks.toastDeferredFeatures'), { description });
}

const showFailed = (error: unknown) => failWith(i18n.t('tasks.toastCreateFailed'))(error);
const showInvalid = (validation: ValidationDto) =>
  toast.error(i18n.t('tasks.toastInvalid'), { description: describeFirstError(validation) });

type Store = ReturnType<typeof createStore>;
type Connections = ReadonlyMap<string, string>;

export interface KeptTask {
  form: SpecForm;
}

/**
 * Without a session the key ends in a slash, as in task/w1/, so all new tasks of a workspace share
 * one key.
 */
export const taskKeyOf = (workspaceId: string, sessionId = ''): string => `task/${workspaceId}/${sessionId}`;

/** A task while it is being written. It is no part of the screen, so that leaving that loses neither form nor plan. */
export class TaskDraft {
  readonly stateAtom;
  readonly #store: Store;
  readonly #workspaceId: string;
  readonly #key: string;
  /** The hidden session that wrote the plan; a new task takes it as its orchestrator. */
  #plannerId: string | undefined;
  /**
   * The plan taken last, handed to takePlan with the next one.
   */
  #plan: TaskSpec | undefined;

  constructor(store: Store, workspaceId: string, form: SpecForm, sessionId?: string) {
    this.#store = store;
    this.#workspaceId = workspaceId;
    // Fixed for the draft's life. A new task keeps its key without a session even after a save
    // fills sessionId, so its entry is still found under the key it was stored with.
    this.#key = taskKeyOf(workspaceId, sessionId);
    this.stateAtom = atom<DraftState>({ form, sessionId, mode: form.subtasks.length > 0 ? 'manual' : 'generate' });
  }

  /** What the next start needs to go on with it. */
  toJSON = (): KeptTask => ({ form: this.state.form });

  get state(): DraftState {
    return this.#store.get(this.stateAtom);
  }

  update(patch: Partial<DraftState>): void {
    this.#store.set(this.stateAtom, { ...this.state, ...patch });
    // Patches such as mode or isSaving say nothing about unsaved work and leave the kept entry
    // alone.
    if (patch.isChanged === undefined && !patch.form) return;
    if (this.state.isChanged) keepForm(this.#key, this);
    else this.#forget();
  }

  /** Another window may be writing another task. */
  #forget(): void {
    if (getUnsavedForm(this.#key) === this) keepForm(this.#key, undefined);
  }

  edit(patch: Partial<SpecForm>): void {
    this.update({ form: { ...this.state.form, ...patch }, isChanged: true });
  }

  async generatePlan(modelToConnection: Connections): Promise<void> {
    const { form } = this.state;
    // A blank goal falls back to the title: with the title Fix login, that text is sent as the
    // goal.
    const goal = form.goal.trim() || form.title.trim();
    if (!goal) return this.#refuse('tasks.toastNeedTitle');
    // Must run before the new controller is stored, or it would abort that one. It also deletes
    // the session of an earlier plan and drops the kept entry, which the update below restores
    // through isChanged.
    this.dispose();
    const generation = new AbortController();
    this.update({ generation, isChanged: true });
    // Empty fields become undefined so that the request leaves them open. An explicit connection
    // wins over the one looked up by model.
    const request = {
      goal,
      title: form.title.trim() || undefined,
      model: form.orchModel || undefined,
      llmConnection: form.orchConnection ?? modelToConnection.get(form.orchModel),
      permissionMode: form.permissionMode,
      projectId: form.projectId || undefined,
      enabledSourceSlugs: form.sourceSlugs.length > 0 ? form.sourceSlugs : undefined,
      cwd: form.cwd.trim() || undefined,
    };
    try {
      this.#takePlan(await requestPlan(this.#workspaceId, request, generation.signal));
    } catch (error) {
      // An abort also ends in an error from requestPlan, but the user asked for it and needs no
      // message.
      if (!generation.signal.aborted) showFailed(error);
    } finally {
      // Has neither form nor isChanged, so a draft disposed of during the wait is not kept again.
      this.update({ generation: undefined });
    }
  }

  /** Answers nothing when it failed, which the user has been told. */
  async submit(modelToConnection: Connections, startsRun: boolean): Promise<TaskCreateResult | undefined> {
    const problem = problemOf(this.state.form);
    if (problem) {
      // Missing subtasks and prompts are shown by the list, which is drawn in manual mode alone.
      this.update({ mode: 'manual' });
      return void this.#refuse(problem);
    }
    this.update({ isSaving: true });
    try {
      const saved = await this.#save(modelToConnection);
      // Still outdated means that the user declined to overwrite, so there is nothing to report.
      if (saved.isOutdated) return undefined;
      if (!saved.validation.valid) return void showInvalid(saved.validation);
      // A failed run lands in the catch below and answers undefined although the task is already
      // saved.
      if (startsRun) await this.#run(saved);
      else
        toast.success(i18n.t('tasks.toastCreated'), {
          description: i18n.t('tasks.toastCreatedDesc', { slug: saved.slug }),
        });
      return saved;
    } catch (error) {
      return void showFailed(error);
    } finally {
      this.update({ isSaving: false });
    }
  }

  dispose(): void {
    this.state.generation?.abort();
    discardDraft(this.#plannerId);
    this.#plannerId = undefined;
    this.#forget();
  }

  #refuse(key: string): void {
    this.update({ showsProblems: true });
    toast.error(i18n.t(key));
  }

  #takePlan({ orchestratorSessionId, error, spec, validation }: TaskGenerateResult): void {
    // A rejected plan leaves the form as it is, and its session is deleted because nothing will
    // adopt it.
    if (error || !spec || !validation.valid) {
      discardDraft(orchestratorSessionId);
      return void (error ? showFailed(new Error(error)) : toast.error(i18n.t('tasks.toastNoPlan')));
    }
    this.#plannerId = orchestratorSessionId;
    // takePlan needs the previous plan, so #plan is replaced only afterwards.
    this.update({ form: takePlan(this.state.form, spec, this.#plan), mode: 'manual' });
    this.#plan = spec;
    warnOfDeferredFeatures(spec);
  }

  async #save(modelToConnection: Connections): Promise<TaskCreateResult> {
    const { form, sessionId } = this.state;
    // A saved node without a connection runs on the task's; guessing one could send it to another account.
    const connections = form.fixedId && !this.#plannerId ? new Map() : modelToConnection;
    // JSON can be read as YAML, so no separate writer is needed.
    const yaml = JSON.stringify(buildSpec(form, connections), null, 2);
    const owner = sessionId ? { attachToExistingSession: sessionId } : { orchestratorSessionId: this.#plannerId };
    const write = (basedOn?: string) => desktopApi().createTask(this.#workspaceId, { yaml, basedOn, ...owner });
    let saved = await write(form.fileText);
    // Each agreed overwrite is based on the text that the refusal returned. If the file changes
    // once more in between, the write is refused again and the user is asked again.
    while (saved.isOutdated && (await confirmOverwrite())) saved = await write(saved.yaml);
    if (saved.isOutdated || !saved.validation.valid) return saved;
    // The planner has become the task's orchestrator. Its id must be cleared before dispose, which
    // would otherwise delete the session the task now uses; a planner that was not adopted is
    // deleted there.
    if (saved.orchestratorSessionId === this.#plannerId) this.#plannerId = undefined;
    this.dispose();
    // Should the run fail, the next try edits this task instead of making another.
    this.update({
      form: { ...this.state.form, fixedId: saved.slug, fileText: saved.yaml },
      sessionId: saved.orchestratorSessionId,
      isChanged: false,
    });
    return saved;
  }

  async #run({ slug, orchestratorSessionId }: TaskCreateResult): Promise<void> {
    const { runId, nodes } = await desktopApi().runTask(this.#workspaceId, { slug, orchestratorSessionId });
    toast.success(i18n.t('tasks.toastStarted'), {
      id: TASK_STARTED_TOAST,
      description: i18n.t('tasks.toastStartedDesc', { slug, runId, count: nodes.length }),
    });
  }
}
