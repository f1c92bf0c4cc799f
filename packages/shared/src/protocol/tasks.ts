import type { Said } from '@velto/core/said';
import type { ValidationIssue } from '../config/validation-result.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { Values } from '../tasks/refs.ts';
import type { Verdict } from '../tasks/replies.ts';
import type { ApprovalDecision, TaskRunStatus } from '../tasks/run-log.ts';
import type { TaskSpec } from '../tasks/spec.ts';
import type { NodeRunState } from '../tasks/triggers.ts';

export type { ApprovalDecision, TaskRunStatus };

export interface ValidationDto {
  valid: boolean;
  errors: Omit<ValidationIssue, 'file'>[];
  warnings: Omit<ValidationIssue, 'file'>[];
}

export interface TaskValidationResultDto extends ValidationDto {
  estimate?: { nodeCount: number; sessionNodeCount: number };
}

export interface TaskCreateRequest {
  yaml: string;
  /** The session that orchestrates the task. Only with the session of a task can that task be replaced. */
  attachToExistingSession?: string;
  /** The draft that generated it. */
  orchestratorSessionId?: string;
  /** The text of the task's file that the change starts from. If the file holds another by now, nothing is saved. */
  basedOn?: string;
}

/** The slug is the next free one where the id was taken, and empty when nothing was saved. */
export interface TaskCreateResult {
  slug: string;
  orchestratorSessionId: string;
  validation: TaskValidationResultDto;
  taskLabelId?: string;
  /** What the file holds now: the saved task, or with `isOutdated` the other writer's. */
  yaml?: string;
  isOutdated?: boolean;
}

export interface TaskGenerateRequest {
  goal: string;
  title?: string;
  model?: string;
  llmConnection?: string;
  permissionMode?: PermissionMode;
  projectId?: string;
  enabledSourceSlugs?: string[];
  cwd?: string;
}

export interface TaskGenerateAck {
  orchestratorSessionId: string;
}

export interface TaskGenerateResult extends TaskGenerateAck {
  slug: string;
  spec?: TaskSpec;
  yaml: string;
  validation: TaskValidationResultDto;
  error?: string;
}

export interface TaskRunRequest {
  slug: string;
  runId?: string;
  orchestratorSessionId?: string;
  params?: Values;
}

interface TaskNodeSnapshot {
  id: string;
  state: NodeRunState;
  sessionId?: string;
  attempt: number;
  awaitingApproval?: true;
}

/** What every list shows of a run. It is made where the run is, and the newest one is all that a window needs. */
export interface TaskRunSnapshotDto {
  slug: string;
  runId: string;
  taskId: string;
  status: TaskRunStatus;
  orchestratorSessionId?: string;
  tokensUsed: number;
  tokenBudget?: number;
  nodes: TaskNodeSnapshot[];
  /** Of nodes that fan out, as in "review#0". */
  replicas?: TaskNodeSnapshot[];
}

export interface TaskGetResult {
  slug: string;
  validation: TaskValidationResultDto;
  spec?: TaskSpec;
  yaml?: string;
  run: TaskRunSnapshotDto | null;
}

export interface TaskNodeResultDto {
  id: string;
  title: string;
  state: NodeRunState;
  sessionId?: string;
  output?: string;
  /** Why it failed for good. */
  failure?: string;
  said?: Said;
}

export interface TaskResultsDto {
  slug: string;
  runId: string | null;
  runIds: string[];
  nodes: TaskNodeResultDto[];
  verdict?: Verdict;
  verdicts?: Verdict[];
  repair?: { used: number; max: number };
  runStatus?: TaskRunStatus;
  acceptanceCriteria?: string;
  pendingApprovals?: TaskApprovalDto[];
  /** The run itself, whether or not it is at work. */
  run?: TaskRunSnapshotDto;
}

/** Of a node before it starts, or of the plan that its session made. */
export interface TaskApprovalDto {
  nodeId: string;
  title: string;
  prompt?: string;
  plan?: { id: string; text: string; sessionId: string };
}
