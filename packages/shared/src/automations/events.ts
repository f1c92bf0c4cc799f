import type { ThinkingLevel } from '../config/models/thinking.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { AgentWords, Reach } from '../permissions/reach.ts';
import type { TriggerTransport } from '../protocol/automations.ts';
import { AGENT_EVENTS, type AgentEventName, type AutomationEvent } from './constants.ts';
import type { AutomationMatcher, AutomationsConfig } from './schema.ts';

/** Not a field, since conditions, variables and the log show those. */
export const ORIGIN = Symbol('origin');

/** Whose words an event brings. */
interface Origin {
  /** Among the session's. */
  words?: AgentWords;
  /** Of `data`, but for the session's folder. */
  data?: Reach;
  folder?: string;
}

/** What travels with an event. Each kind of event adds fields of its own, which conditions and variables see. */
export interface AutomationEventPayload {
  workspaceId: string;
  timestamp: number;
  sessionId?: string;
  sessionName?: string;
  /** What an agent reported, or what an outside service delivered. */
  data?: Record<string, unknown>;
  [ORIGIN]?: Origin;
  [field: string]: unknown;
}

/**
 * What an agent reports with an event: `hook_event_name` and, by event, `tool_name`, `tool_input`, `prompt` and more.
 */
export type AgentHookInput = Record<string, unknown>;

export interface ExternalEventInput {
  trigger: string;
  transport: TriggerTransport;
  type?: string;
  /** A signature was checked. */
  verified: boolean;
  deliveryId?: string;
  data: Record<string, unknown>;
}

interface PendingAction {
  matcherId?: string;
  automationName: string;
  event: AutomationEvent;
}

/** Words of agents in the texts of an automation. */
export interface TakenWords {
  reach: PermissionMode;
  /** The variables that hold them. */
  variables: string[];
}

export interface PendingPrompt extends PendingAction {
  prompt: string;
  mentions: string[];
  labels?: string[];
  permissionMode?: PermissionMode;
  /** Why the mode is not that of the automation. */
  heldBackBy?: TakenWords;
  reachOfLabels?: Reach;
  llmConnection?: string;
  model?: string;
  thinkingLevel?: ThinkingLevel;
  telegramTopic?: string;
  /** The session whose activity set the event off. */
  sourceSessionId?: string;
}

export interface PendingFlowInvocation extends PendingAction {
  flow: string;
  params?: Record<string, string | number | boolean>;
  wait?: boolean;
  timeoutSeconds?: number;
  /** None of its steps may be freer than these. */
  taken?: TakenWords;
  sourceSessionId?: string;
}

export interface PendingAirGroupRun extends PendingAction {
  canvas: string;
  group: string;
  sourceSessionId?: string;
}

/** Asked at every event, so that an edited file holds at once. */
export interface AutomationsConfigProvider {
  getConfig(): AutomationsConfig;
  getMatchersForEvent(event: string): AutomationMatcher[];
}

export const isAgentEvent = (event: string): event is AgentEventName =>
  (AGENT_EVENTS as readonly string[]).includes(event);

/** The text that the patterns of "ExternalEvent" are tested against. */
export const externalEventSubject = (triggerId: string, type?: string): string =>
  type ? `${triggerId}/${type}` : triggerId;
