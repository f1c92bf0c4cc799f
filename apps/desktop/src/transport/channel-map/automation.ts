/*
 * Tabulates the requests and pushed events of automations, triggers, tasks and flows, from method
 * name to channel. Loading it sends nothing: `invoke` and `listener` only build small records,
 * which `index.ts` spreads into `CHANNEL_MAP`. The signatures written as type arguments are gone
 * at run time, so a record checks neither arguments nor answers. Requests and news travel under
 * separate entries: a page that calls `generateTask` gets a session id back and has to listen
 * through `onTaskGenerated` for the task itself.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/** An automation is named by its event and its place in that event's list. */
type ActOnMatcher = (workspaceId: string, eventName: string, matcherIndex: number) => void;
/**
 * For an operation on one run, which takes the slug as well as the run id. Pause, resume and stop
 * use it with `void`. `getTask` and `getTaskResults` spell out their own signature because their
 * `runId` may be left out, and `approveTaskNode` because more arguments follow.
 */
type OfRun<R> = (workspaceId: string, slug: string, runId: string) => R;

/**
 * Delete, duplicate, rename and enable go by `matcherIndex`, whereas replay and history go by
 * `automationId`. An index is only a place in a list: once the entry at 1 of three is gone, the
 * one that was at 2 is at 1, so an index read before a change may name another automation after
 * it. Validating a flow takes the YAML as a plain string, but saving wraps it as `{ yaml }`.
 * `satisfies` checks that each value is an entry and still keeps the method names as exact keys,
 * which an annotation of `ChannelMap` would widen to `string`.
 */
export const automation = {
  getAutomations: invoke<(workspaceId: string) => unknown>(C.automations.GET),
  /** Fails on a file that cannot be read, instead of starting a new one over it. */
  createAutomation: invoke<(workspaceId: string, eventName: string, matcher: object) => void>(C.automations.CREATE),
  deleteAutomation: invoke<ActOnMatcher>(C.automations.DELETE),
  duplicateAutomation: invoke<ActOnMatcher>(C.automations.DUPLICATE),
  renameAutomation: invoke<(workspaceId: string, eventName: string, matcherIndex: number, name: string) => void>(
    C.automations.RENAME,
  ),
  setAutomationEnabled: invoke<
    (workspaceId: string, eventName: string, matcherIndex: number, enabled: boolean) => void
  >(C.automations.SET_ENABLED),
  testAutomation: invoke<(test: object) => { actions: unknown[] }>(C.automations.TEST),
  replayAutomation: invoke<(workspaceId: string, automationId: string, eventName: string) => { results: unknown[] }>(
    C.automations.REPLAY,
  ),
  getAutomationHistory: invoke<(workspaceId: string, automationId: string, limit?: number) => unknown[]>(
    C.automations.GET_HISTORY,
  ),
  getAutomationLastExecuted: invoke<(workspaceId: string) => Record<string, number>>(C.automations.GET_LAST_EXECUTED),
  onAutomationsChanged: listener(C.automations.CHANGED),

  getTriggers: invoke<(workspaceId: string) => unknown[]>(C.triggers.GET),
  saveTrigger: invoke<(workspaceId: string, trigger: object) => void>(C.triggers.SAVE),
  deleteTrigger: invoke<(workspaceId: string, triggerId: string) => void>(C.triggers.DELETE),
  reloadTriggers: invoke<(workspaceId: string) => void>(C.triggers.RELOAD),
  /** Answers the new secret. */
  rotateTriggerSecret: invoke<(workspaceId: string, triggerId: string) => string>(C.triggers.ROTATE_SECRET),

  listTasks: invoke<(workspaceId: string) => string[]>(C.tasks.LIST),
  getTask: invoke<(workspaceId: string, slug: string, runId?: string) => unknown>(C.tasks.GET),
  createTask: invoke<(workspaceId: string, request: object) => unknown>(C.tasks.CREATE),
  /** Answers at once; `onTaskGenerated` brings the result. */
  generateTask: invoke<(workspaceId: string, request: object) => { orchestratorSessionId: string }>(C.tasks.GENERATE),
  validateTask: invoke<(workspaceId: string, yaml: string) => unknown>(C.tasks.VALIDATE),
  runTask: invoke<(workspaceId: string, request: object) => unknown>(C.tasks.RUN),
  pauseTask: invoke<OfRun<void>>(C.tasks.PAUSE),
  resumeTask: invoke<OfRun<void>>(C.tasks.RESUME),
  stopTask: invoke<OfRun<void>>(C.tasks.STOP),
  getTaskResults: invoke<(workspaceId: string, slug: string, runId?: string) => unknown>(C.tasks.GET_RESULTS),
  approveTaskNode: invoke<
    (
      workspaceId: string,
      slug: string,
      runId: string,
      nodeId: string,
      decision: 'approved' | 'rejected',
      reason?: string,
    ) => boolean
  >(C.tasks.APPROVE),
  onTaskGenerated: listener(C.tasks.GENERATED),

  listFlows: invoke<(workspaceId: string) => unknown[]>(C.flows.LIST),
  getFlow: invoke<(workspaceId: string, slug: string) => unknown>(C.flows.GET),
  saveFlow: invoke<(workspaceId: string, request: { yaml: string }) => unknown>(C.flows.SAVE),
  deleteFlow: invoke<(workspaceId: string, slug: string) => void>(C.flows.DELETE),
  validateFlow: invoke<(workspaceId: string, yaml: string) => unknown>(C.flows.VALIDATE),
  runFlow: invoke<(workspaceId: string, request: object) => unknown>(C.flows.RUN),
  rerunFlow: invoke<OfRun<unknown>>(C.flows.RERUN),
  pauseFlow: invoke<OfRun<void>>(C.flows.PAUSE),
  resumeFlow: invoke<OfRun<void>>(C.flows.RESUME),
  stopFlow: invoke<OfRun<void>>(C.flows.STOP),
  listFlowRuns: invoke<(workspaceId: string, slug: string) => unknown[]>(C.flows.LIST_RUNS),
  getFlowRun: invoke<OfRun<unknown>>(C.flows.GET_RUN),
  getFlowRunResults: invoke<OfRun<unknown>>(C.flows.GET_RUN_RESULTS),
  getFlowStepTranscript: invoke<(workspaceId: string, slug: string, runId: string, stepId: string) => unknown>(
    C.flows.GET_STEP_TRANSCRIPT,
  ),
  onFlowsChanged: listener(C.flows.CHANGED),
  onFlowRunUpdated: listener(C.flows.RUN_UPDATED),
} satisfies ChannelMap;
