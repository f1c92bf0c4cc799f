import type { Said } from '@velto/core/said';
import type { KnownAction } from '@velto/shared/automations/action-schema';
import type { AutomationMatcher } from '@velto/shared/automations/schema';
import type { AutomationHistoryEntry, AutomationRunState } from '@velto/shared/protocol/automations';

/** Whatever key the file holds, also one that no engine knows. */
export type AutomationTrigger = string;
export type AutomationAction = KnownAction;

/** One matcher of the automations file. */
export interface AutomationListItem extends Omit<AutomationMatcher, 'actions'> {
  id: string;
  /** Absent while `id` is made up: the server refuses a call for an id that the file doesn't hold. */
  storedId?: string;
  event: AutomationTrigger;
  /** Its place in the event's list, where entries that aren't shown count too. */
  matcherIndex: number;
  name: string;
  enabled: boolean;
  actions: AutomationAction[];
  lastExecutedAt?: number;
}

export type ExecutionStatus = 'success' | 'error' | 'blocked';
export type WebhookDetails = NonNullable<AutomationHistoryEntry['webhook']>;

export interface ExecutionEntry {
  id: string;
  automationId: string;
  event: AutomationTrigger;
  status: ExecutionStatus;
  /** How the run stands that the entry names. */
  state?: AutomationRunState;
  duration: number;
  timestamp: number;
  sessionId?: string;
  flow?: { slug: string; runId?: string };
  actionSummary?: string;
  error?: string;
  said?: Said;
  webhookDetails?: WebhookDetails;
  retryId?: string;
}

export interface TestResult {
  state: 'idle' | 'running' | 'success' | 'error';
  /** Agents are still at work on it, and may yet fail. */
  isOngoing?: boolean;
  stderr?: string;
  duration?: number;
}
