/*
 * Builds the views of flows and their runs: the searchable list of flows, the runs of one flow,
 * and the snapshot, results and step transcripts of one run. Stored runs are read from their
 * folders and then corrected by what the host and the runs still held in memory know. A held run
 * takes precedence over its log, with its whole snapshot or at least its status. Flow summaries
 * and the headlines of newest runs go through caches tied to the files they come from, while the
 * views of a single run read its folder anew.
 */
import { flowFolders, listFlowSlugs } from '@velto/shared/flows/folders';
import {
  readFlowRun,
  readRunSpec,
  readStepOutput,
  RUN_RESULT,
  type StoredFlowRun,
} from '@velto/shared/flows/run-storage';
import type { FlowSpec } from '@velto/shared/flows/spec';
import { loadFlowSpec } from '@velto/shared/flows/storage';
import type {
  FlowRunHeadline,
  FlowRunListItemDto,
  FlowRunResultsDto,
  FlowRunSnapshotDto,
  FlowRunSummary,
  FlowStepSnapshotDto,
  FlowStepTranscriptDto,
  FlowSummaryDto,
} from '@velto/shared/protocol/flows';
import { nodeTitle } from '@velto/shared/tasks/spec';
import { messageOf } from '@velto/shared/utils/message-of';
import { cutName } from '@velto/shared/utils/read-name';
import { FileCache } from '../runs/file-cache.ts';
import { knownSession } from '../runs/own-sessions.ts';
import type { RunDeps } from '../runs/run-deps.ts';
import type { ActiveFlowRun } from './flow-run.ts';

/**
 * Gives the run that is held in memory, or undefined when only the disk knows it.
 */
type FindRun = (slug: string, runId: string) => ActiveFlowRun | undefined;

/**
 * Does not throw for a flow that cannot be loaded: such a flow stays in the list under its slug,
 * with `valid` false.
 */
function summarize(root: string, slug: string): FlowSummaryDto {
  // The default text serves when there is no message to show, as when nothing was loaded at all.
  const broken = (description = 'This flow does not validate.') => ({
    slug,
    title: slug,
    description,
    revision: 0,
    valid: false,
    params: [],
    outputs: [],
    stepCount: 0,
  });
  try {
    const { spec, valid = false, errors } = loadFlowSpec(root, slug) ?? {};
    // Only a missing spec leads here. A spec that loaded but does not validate keeps its title and
    // its steps, and is just marked as not valid.
    if (!spec) return broken(errors?.[0]?.message);
    const { title, description, revision, params = [], ask, steps } = spec;
    const outputs = (spec.outputs ?? []).map(({ name, type, description }) => ({ name, type, description }));
    return {
      slug,
      title,
      description: cutName(description),
      revision,
      valid,
      params,
      outputs,
      ask: ask || undefined,
      stepCount: steps.length,
    };
  } catch (error) {
    // One unreadable file must not take the list with it.
    return broken(messageOf(error));
  }
}

/**
 * Picks the fields by name, so that params, outputs and steps do not travel along with every item
 * of a list.
 */
function toListItem(run: StoredFlowRun): FlowRunListItemDto {
  const { runId, status, revision, startedAt, settledAt, tokensUsed, costUsd, invokedBy } = run;
  return { runId, status, revision, startedAt, settledAt, tokensUsed, costUsd, invokedBy };
}

/**
 * The log's `reason` becomes `failure`. Without a spec, or for a step that the spec lacks, the
 * title is made from the id alone.
 */
function stepsOf(run: StoredFlowRun, spec?: FlowSpec): FlowStepSnapshotDto[] {
  return [...run.steps].map(([id, { reason, ...step }]) => {
    const title = nodeTitle(spec?.steps.find((declared) => declared.id === id) ?? { id });
    return { id, title, ...step, failure: reason };
  });
}

/** The log names no step that has not begun, and a run that goes on later would look as if it had done them all. */
function stepsToCome({ status, steps }: StoredFlowRun, spec?: FlowSpec): FlowStepSnapshotDto[] {
  if (status !== 'paused' && status !== 'interrupted') return [];
  // Together with stepsOf this gives each step once: those in the log come from there, the rest
  // from the spec.
  const unbegun = (spec?.steps ?? []).filter(({ id }) => !steps.has(id));
  return unbegun.map((step) => ({ id: step.id, title: nodeTitle(step), state: 'pending', attempt: 0 }));
}

/** Flows and their runs as windows and agents see them: from the disk, with the status of the runs that are held. */
export class FlowViews {
  readonly #deps: RunDeps;
  readonly #root: string;
  readonly #findRun: FindRun;
  /**
   * Kept by slug, with the path of the spec as the file that an entry depends on.
   */
  readonly #summaries = new FileCache<FlowSummaryDto>();
  readonly #lastRuns = new FileCache<FlowRunHeadline | undefined>();

  constructor(deps: RunDeps, findRun: FindRun) {
    this.#deps = deps;
    this.#root = deps.workspaceRoot;
    this.#findRun = findRun;
  }

  listFlowSummaries(search = ''): FlowSummaryDto[] {
    const needle = search.trim().toLowerCase();
    // The summaries are made before the search, which looks at title and description too. The last
    // run is added after it, so it is looked up only for the flows that match.
    return listFlowSlugs(this.#root)
      .map((slug) =>
        this.#summaries.get(slug, [flowFolders.specPath(this.#root, slug)], () => summarize(this.#root, slug)),
      )
      .filter(({ slug, title, description }) => `${slug} ${title} ${description}`.toLowerCase().includes(needle))
      .map((summary) => ({ ...summary, lastRun: this.#lastRunHeadline(summary.slug) }));
  }

  /** The newest first. */
  listRuns(slug: string): FlowRunListItemDto[] {
    // The ids are taken as running from the oldest to the newest, as in the other places that use
    // the last one. Runs that cannot be read drop out.
    const runs = flowFolders.listRunIds(this.#root, slug).map((runId) => this.#read(slug, runId));
    return runs
      .filter((run) => run !== undefined)
      .map(toListItem)
      .reverse();
  }

  /** Of the newest run when none is named. */
  runSummary(slug: string, runId?: string): FlowRunSummary | undefined {
    // An empty id counts as none named, because of `||`.
    const run = this.#read(slug, runId || (flowFolders.listRunIds(this.#root, slug).at(-1) ?? ''));
    if (!run) return undefined;
    // The steps of a held run are preferred to those of the log.
    const live = this.#findRun(slug, run.runId)?.snapshot().steps;
    const steps = (live ?? stepsOf(run)).map(({ id, state, attempt, failure }) => ({ id, state, attempt, failure }));
    return { slug, ...toListItem(run), failure: run.failure, outputs: run.outputs, resultText: run.resultText, steps };
  }

  /** How a run stands, and why it failed. */
  outcome(slug: string, runId: string): Pick<FlowRunResultsDto, 'status' | 'failure' | 'said'> | undefined {
    // Hands out the whole stored run; only the return type narrows it.
    return this.#read(slug, runId);
  }

  snapshot(slug: string, runId: string): FlowRunSnapshotDto | null {
    const held = this.#findRun(slug, runId);
    // A held run answers for itself, and the disk is not read.
    if (held) return held.snapshot();
    const run = this.#read(slug, runId);
    if (!run) return null;
    const { flowId, outputs, failure, said, tokensUsed = 0, acceptance, resultText, input } = run;
    // This is the flow's spec as it stands now, whereas `results` reads the one kept in the run's
    // folder.
    const spec = loadFlowSpec(this.#root, slug)?.spec;
    const flow = { slug, title: spec?.title, flowId, steps: [...stepsOf(run, spec), ...stepsToCome(run, spec)] };
    return { ...flow, ...toListItem(run), outputs, failure, said, tokensUsed, acceptance, resultText, input };
  }

  results(slug: string, runId: string): FlowRunResultsDto | null {
    const run = this.#read(slug, runId);
    if (!run) return null;
    const folder = flowFolders.run(this.#root, slug, runId);
    const spec = readRunSpec(folder);
    // The ids of the log follow those of the spec, because a step missing from the list would get
    // -1 and sort to the front. With a, b in the spec and b, x, a in the log, indexOf finds the
    // first place of each, which gives a, b, x.
    const order = [...(spec?.steps ?? []).map(({ id }) => id), ...run.steps.keys()];
    const inOrder = stepsOf(run, spec).sort((one, other) => order.indexOf(one.id) - order.indexOf(other.id));
    const steps = inOrder.map(({ id, title, state, attempt, sessionId, failure, said }) => {
      const declared = spec?.steps.find((step) => step.id === id)?.depends_on;
      // A step without a stored output still gets its entry, with output and params undefined.
      const { text, params } = readStepOutput(folder, id) ?? {};
      // An empty list of dependencies is reported like a missing one.
      const dependsOn = declared?.length ? declared : undefined;
      return { id, title, dependsOn, state, attempt, sessionId, output: text || undefined, params, failure, said };
    });
    return {
      slug,
      ...toListItem(run),
      params: run.params,
      outputs: run.outputs,
      failure: run.failure,
      said: run.said,
      steps,
    };
  }

  async transcript(slug: string, runId: string, stepId: string): Promise<FlowStepTranscriptDto | null> {
    // A missing run, step or session all end in the same null.
    const sessionId = this.#read(slug, runId)?.steps.get(stepId)?.sessionId;
    const session = sessionId && (await this.#deps.host.getSession(sessionId));
    if (!session) return null;
    // A message without an id gets one from its place: the third of session s becomes s-2.
    const messages = session.messages.map(({ id, role, content, timestamp }, index) => ({
      id: id || `${session.id}-${index}`,
      role,
      content,
      timestamp: timestamp ? new Date(timestamp).toISOString() : undefined,
    }));
    return { stepId, sessionId: session.id, messages };
  }

  /**
   * The way by which the other methods get a stored run, with its sessions checked against the
   * host and its status brought up to date. Only the headline of the last run reads the folder by
   * itself.
   */
  #read(slug: string, runId: string): StoredFlowRun | undefined {
    const run = readFlowRun(flowFolders.run(this.#root, slug, runId));
    if (!run) return undefined;
    for (const step of run.steps.values()) step.sessionId = knownSession(this.#deps.host, step.sessionId);
    if (!this.#findRun(slug, runId)) {
      // Of a run that was paused when the server ended, the log still says that its steps are at work.
      for (const step of run.steps.values()) if (step.state === 'running') step.state = 'pending';
    }
    return this.#withLiveStatus(slug, { ...run, runId });
  }

  /**
   * Fits a full run as well as a headline. The stored status stays when the run is not held.
   */
  #withLiveStatus<Run extends FlowRunHeadline>(slug: string, run: Run): Run {
    return { ...run, status: this.#findRun(slug, run.runId)?.status ?? run.status };
  }

  #lastRunHeadline(slug: string): FlowRunHeadline | undefined {
    const runId = flowFolders.listRunIds(this.#root, slug).at(-1);
    if (!runId) return undefined;
    const folder = flowFolders.run(this.#root, slug, runId);
    // The entry is kept by slug, but the paths belong to the newest run, so a newer run comes with
    // other paths.
    const headline = this.#lastRuns.get(slug, [folder.logPath, folder.path(RUN_RESULT)], () => {
      const run = readFlowRun(folder);
      return run && { runId, status: run.status, startedAt: run.startedAt, settledAt: run.settledAt };
    });
    // The live status is laid over the cached headline and not stored in it, since it changes with
    // the held run and not with the files.
    return headline && this.#withLiveStatus(slug, headline);
  }
}
