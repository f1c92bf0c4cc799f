import type {
  AutomationHistoryEntry,
  ReplayAutomationResult,
  TestAutomationPayload,
  TestAutomationResult,
  TriggerInput,
  TriggerView,
} from '../automations.ts';
import type {
  FlowGetResult,
  FlowRerunResult,
  FlowRunListItemDto,
  FlowRunRequest,
  FlowRunResultsDto,
  FlowRunSnapshotDto,
  FlowSaveRequest,
  FlowSaveResult,
  FlowStepTranscriptDto,
  FlowSummaryDto,
  FlowValidationResultDto,
} from '../flows.ts';
import type {
  TaskCreateRequest,
  TaskCreateResult,
  TaskGenerateAck,
  TaskGenerateRequest,
  TaskGetResult,
  TaskResultsDto,
  TaskRunRequest,
  TaskRunSnapshotDto,
  TaskValidationResultDto,
} from '../tasks.ts';

/** An automation is named by its event and its place in that event's list; with its id, no other there is touched. */
type ActOnMatcher<Change extends unknown[] = []> = (
  ...args: [workspaceId: string, eventName: string, matcherIndex: number, ...change: Change, matcherId?: string]
) => void;
type OfRun<R> = (workspaceId: string, slug: string, runId: string) => R;

export interface AutomationContract {
  /** The file as it is written, valid or not; null without one. */
  'automations:get': (workspaceId: string) => Record<string, unknown> | null;
  /** Fails on a file that cannot be read, instead of starting a new one over it. */
  'automations:create': (workspaceId: string, eventName: string, matcher: object) => void;
  'automations:delete': ActOnMatcher;
  'automations:duplicate': ActOnMatcher;
  'automations:rename': ActOnMatcher<[name: string]>;
  'automations:setEnabled': ActOnMatcher<[enabled: boolean]>;
  'automations:test': (test: TestAutomationPayload) => TestAutomationResult;
  /** Without a `retryId` of the history, for the event whose webhook failed last. */
  'automations:replay': (
    workspaceId: string,
    automationId: string,
    eventName: string,
    retryId?: string,
  ) => ReplayAutomationResult;
  'automations:getHistory': (workspaceId: string, automationId: string, limit?: number) => AutomationHistoryEntry[];
  'automations:getLastExecuted': (workspaceId: string) => Record<string, number>;

  'triggers:get': (workspaceId: string) => TriggerView[];
  'triggers:save': (workspaceId: string, trigger: TriggerInput) => void;
  'triggers:delete': (workspaceId: string, triggerId: string) => void;
  'triggers:reload': (workspaceId: string) => void;
  /** Answers the new secret. */
  'triggers:rotateSecret': (workspaceId: string, triggerId: string) => string;

  'tasks:list': (workspaceId: string) => string[];
  'tasks:get': (workspaceId: string, slug: string, runId?: string) => TaskGetResult;
  'tasks:create': (workspaceId: string, request: TaskCreateRequest) => TaskCreateResult;
  /** Answers at once; `onTaskGenerated` brings the result. */
  'tasks:generate': (workspaceId: string, request: TaskGenerateRequest) => TaskGenerateAck;
  'tasks:validate': (workspaceId: string, yaml: string) => TaskValidationResultDto;
  'tasks:run': (workspaceId: string, request: TaskRunRequest) => TaskRunSnapshotDto;
  'tasks:pause': OfRun<void>;
  'tasks:resume': OfRun<void>;
  'tasks:stop': OfRun<void>;
  'tasks:getResults': (workspaceId: string, slug: string, runId?: string) => TaskResultsDto;
  /** The last run of each task that has run. */
  'tasks:getLatestRuns': (workspaceId: string) => TaskRunSnapshotDto[];
  'tasks:approve': (
    workspaceId: string,
    slug: string,
    runId: string,
    nodeId: string,
    decision: 'approved' | 'rejected',
    reason?: string,
    /** Of the plan that was read. */
    planId?: string,
  ) => boolean;

  'flows:list': (workspaceId: string) => FlowSummaryDto[];
  'flows:get': (workspaceId: string, slug: string) => FlowGetResult;
  'flows:save': (workspaceId: string, request: FlowSaveRequest) => FlowSaveResult;
  'flows:delete': (workspaceId: string, slug: string) => void;
  'flows:validate': (workspaceId: string, yaml: string) => FlowValidationResultDto;
  'flows:run': (workspaceId: string, request: FlowRunRequest) => FlowRunSnapshotDto;
  'flows:rerun': OfRun<FlowRerunResult>;
  'flows:pause': OfRun<void>;
  'flows:resume': OfRun<void>;
  'flows:stop': OfRun<void>;
  'flows:listRuns': (workspaceId: string, slug: string) => FlowRunListItemDto[];
  /** Of all flows. */
  'flows:getActiveRuns': (workspaceId: string) => FlowRunSnapshotDto[];
  'flows:getRun': OfRun<FlowRunSnapshotDto | null>;
  'flows:getRunResults': OfRun<FlowRunResultsDto | null>;
  'flows:getStepTranscript': (
    workspaceId: string,
    slug: string,
    runId: string,
    stepId: string,
  ) => FlowStepTranscriptDto | null;
}
