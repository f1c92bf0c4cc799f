import type { ThinkingLevel } from '../config/models/thinking.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { TriggerTransport } from '../protocol/automations.ts';
import { AGENT_EVENTS, type AgentEventName, type AutomationEvent } from './constants.ts';
import type { AutomationMatcher, AutomationsConfig } from './schema.ts';

/** What travels with an event. Each kind of event adds fields of its own, which conditions and variables see. */
export interface AutomationEventPayload {
  workspaceId: string;
  timestamp: number;
  sessionId?: string;
  sessionName?: string;
  /** What an agent reported, or what an outside service delivered. */
  data?: Record<string, unknown>;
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

export interface PendingPrompt extends PendingAction {
  prompt: string;
  mentions: string[];
  labels?: string[];
  permissionMode?: PermissionMode;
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
