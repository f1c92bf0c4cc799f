import type { WebhookResult } from '../../protocol/automations.ts';
import type { PendingAirGroupRun, PendingFlowInvocation, PendingPrompt } from '../events.ts';
import type { OnEventLost } from '../history/event-logger.ts';
import type { AnyEventHandler } from '../system/event-bus.ts';

/** Each callback is called at most once for an event, never with an empty list, and is not waited for. */
export interface ActionOptions {
  workspaceId: string;
  workspaceRootPath: string;
  onPromptsReady?: (prompts: PendingPrompt[]) => void;
  onFlowsReady?: (flows: PendingFlowInvocation[]) => void;
  onAirGroupsReady?: (groups: PendingAirGroupRun[]) => void;
  onWebhookResults?: (results: WebhookResult[]) => void;
  onEventLost?: OnEventLost;
}

export interface ActionHandler {
  handleEvent: AnyEventHandler;
  dispose?(): void;
}
