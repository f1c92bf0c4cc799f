import type { Said } from '@velto/core/said';
import type { AcceptanceResult, FailureClass, FlowRunStatus, InvokedBy } from '../flows/run-log.ts';
import type { FlowOutput, FlowParam, FlowSpec } from '../flows/spec.ts';
import type { Values } from '../tasks/refs.ts';
import type { NodeRunState } from '../tasks/triggers.ts';
import type { ValidationDto } from './tasks.ts';

export type { AcceptanceResult, FlowRunStatus, InvokedBy };
export type FlowValidationResultDto = ValidationDto;

export interface FlowSaveRequest {
  yaml: string;
  /** It takes the next free id rather than replace a flow. */
  isNew?: boolean;
  /** The text of the flow's file that the change starts from. If the file holds another by now, nothing is saved. */
  basedOn?: string;
}

/** The slug is empty when nothing was saved. */
export interface FlowSaveResult {
  slug: string;
  revision: number;
  validation: FlowValidationResultDto;
}

export interface FlowGetResult {
  slug: string;
  validation: FlowValidationResultDto;
  spec?: FlowSpec;
  yaml?: string;
}

export interface FlowRunHeadline {
  runId: string;
  status: FlowRunStatus;
  startedAt: string;
  settledAt?: string;
}

export interface FlowSummaryDto {
  slug: string;
  title: string;
  description: string;
  revision: number;
  valid: boolean;
  params: FlowParam[];
  outputs: Pick<FlowOutput, 'name' | 'type' | 'description'>[];
  ask?: true;
  stepCount: number;
  lastRun?: FlowRunHeadline;
}

export interface FlowRunRequest {
  slug: string;
  params?: Values;
  input?: string;
  runId?: string;
}

export interface FlowRerunResult {
  slug: string;
  runId: string;
  revision: number;
  warnedRevisionChanged: boolean;
  previousRevision?: number;
}

export interface FlowRunListItemDto extends FlowRunHeadline {
  revision: number;
  tokensUsed?: number;
  costUsd?: number;
  invokedBy?: InvokedBy;
}

export interface FlowStepSnapshotDto {
  id: string;
  title: string;
  state: NodeRunState;
  attempt: number;
  sessionId?: string;
  failure?: string;
  said?: Said;
  failureClass?: FailureClass;
  /** The flows that it tried to start and was not allowed to. */
  refusals?: { flow: string; reason: string }[];
  startedAt?: string;
  settledAt?: string;
  tokens?: number;
  costUsd?: number;
}

/** Always whole: the newest one of a run is all that a window needs. */
export interface FlowRunSnapshotDto extends FlowRunListItemDto {
  slug: string;
  /** Of the flow, while it can be read. */
  title?: string;
  flowId: string;
  steps: FlowStepSnapshotDto[];
  tokensUsed: number;
  outputs?: Values;
  failure?: string;
  said?: Said;
  acceptance?: AcceptanceResult[];
  resultText?: string;
  input?: string;
  /** The closing pass that is under way. */
  closing?: 'result' | 'acceptance';
}

export interface FlowRunUpdateDto {
  snapshot: FlowRunSnapshotDto;
}

export interface FlowRunSummary extends FlowRunListItemDto {
  slug: string;
  failure?: string;
  outputs?: Values;
  resultText?: string;
  steps: Pick<FlowStepSnapshotDto, 'id' | 'state' | 'attempt' | 'failure'>[];
}

interface FlowStepResultDto extends Pick<
  FlowStepSnapshotDto,
  'id' | 'title' | 'state' | 'attempt' | 'sessionId' | 'failure' | 'said'
> {
  dependsOn?: string[];
  output?: string;
  params?: Values;
}

export interface FlowRunResultsDto extends FlowRunListItemDto {
  slug: string;
  params: Values;
  outputs?: Values;
  failure?: string;
  said?: Said;
  steps: FlowStepResultDto[];
}

export interface FlowStepTranscriptDto {
  stepId: string;
  sessionId: string;
  messages: { id: string; role: string; content: string; timestamp?: string }[];
}
