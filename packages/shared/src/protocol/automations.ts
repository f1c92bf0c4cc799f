import type { Said } from '@velto/core/said';
import type { ActionDefinition } from '../automations/action-schema.ts';
import type { FlowRunStatus } from '../flows/run-log.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';

export interface WebhookResult {
  type: 'webhook';
  url: string;
  /** 0 when no answer came, or no request was made. */
  statusCode: number;
  success: boolean;
  error?: string;
  said?: Said;
  durationMs: number;
  responseBody?: string;
  attempts?: number;
}

export interface TestAutomationPayload {
  workspaceId: string;
  /** Without it the test leaves no history. */
  automationId?: string;
  automationName?: string;
  actions: ActionDefinition[];
  permissionMode?: PermissionMode;
  labels?: string[];
  telegramTopic?: string;
}

export type TestActionOutcome = { said?: Said } & (
  | WebhookResult
  | { type: 'prompt'; success: boolean; sessionId?: string; stderr?: string }
  | { type: 'flow'; success: boolean; flow: string; runId?: string; stderr?: string; error?: string }
  | { type: 'air'; success: boolean; stderr?: string }
  | { type: 'deny'; success: true; stderr: string }
  | { type: 'unsupported'; success: false; error: string }
);

export interface TestAutomationResult {
  actions: (TestActionOutcome & { duration: number })[];
}

export interface ReplayAutomationResult {
  results: (WebhookResult & { duration: number })[];
}

/** "forgotten" is a run that has begun, and whose record is no longer kept. */
export type AutomationRunState = FlowRunStatus | 'waiting' | 'skipped' | 'forgotten';

/** What became of one action. The entry of a prompt has none of `webhook`, `flow`, `air` and `deny`. */
export interface AutomationHistoryEntry {
  /** Of the automation. */
  id: string;
  ts: number;
  ok: boolean;
  /** Of the run that the entry names, as that itself tells it. Without one, `ok` says it all. */
  state?: AutomationRunState;
  sessionId?: string;
  prompt?: string;
  error?: string;
  said?: Said;
  webhook?: {
    method: string;
    url: string;
    statusCode: number;
    durationMs: number;
    attempts?: number;
    error?: string;
    responseBody?: string;
  };
  flow?: { slug: string; runId?: string; status?: string; error?: string };
  air?: { canvas: string; group: string };
  deny?: { tool: string; reason: string };
  /** Of a failed webhook, by which it is sent again. */
  retryId?: string;
}

export const TRIGGER_TRANSPORTS = ['webhook', 'subscription', 'poll'] as const;
export type TriggerTransport = (typeof TRIGGER_TRANSPORTS)[number];

export const TRIGGER_ID_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/i;

export interface TriggerAuth {
  kind: 'hmac-sha256';
  /** Empty where the file's entry has a slip: then nothing is let in. */
  header: string;
  /** Stands before the digest in that header. */
  prefix?: string;
}

/** The engine raises a shorter interval to this one. */
export const MIN_POLL_INTERVAL_SECONDS = 10;

/** A way by which the outside world gets into a workspace. */
export interface TriggerInput {
  id: string;
  name?: string;
  enabled?: boolean;
  transport: TriggerTransport;
  url?: string;
  typeHeader?: string;
  /** Names joined by dots. */
  typePath?: string;
  intervalSeconds?: number;
  auth?: TriggerAuth;
}

export interface TriggerConfig extends TriggerInput {
  enabled: boolean;
}

export type SubscriptionState = 'disconnected' | 'connecting' | 'connected' | 'reconnect_required' | 'error';

export interface TriggerView extends TriggerConfig {
  hasSecret: boolean;
  /** These only while a connection is kept for the trigger. */
  state?: SubscriptionState;
  attempt?: number;
  lastError?: string;
  said?: Said;
}
