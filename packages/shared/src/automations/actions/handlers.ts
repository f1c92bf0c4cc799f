/*
 * Handles automation events for flows, air groups and the event log. The two action handlers ask
 * findDueActions which actions of their type the event sets off, turn each into a plain record
 * that names its automation, and hand the whole list to a callback in the options. They start
 * nothing themselves, and with nothing due the callback isn't called. The log handler doesn't look
 * at matchers and records each event it is given.
 */
import type { FlowAction } from '../action-schema.ts';
import type { AutomationEvent } from '../constants.ts';
import type { AutomationEventPayload, AutomationsConfigProvider } from '../events.ts';
import { AutomationEventLogger } from '../history/event-logger.ts';
import { findDueActions } from '../matching/matchers.ts';
import { wordsTakenIn } from '../matching/taken-words.ts';
import { buildEnvFromPayload, expandEnvVars, type Variables } from '../matching/variables.ts';
import { deriveAutomationName } from '../name.ts';
import type { AutomationMatcher } from '../schema.ts';
import type { ActionHandler, ActionOptions } from './types.ts';

/**
 * Spread into each pending record, so that whoever runs it can tell which automation and event it
 * came from. The prompt handler uses it too.
 */
export const originOf = (event: AutomationEvent, matcher: AutomationMatcher) => ({
  matcherId: matcher.id,
  automationName: deriveAutomationName(event, matcher),
  event,
});

export class FlowHandler implements ActionHandler {
  readonly #options: ActionOptions;
  readonly #provider: AutomationsConfigProvider;

  constructor(options: ActionOptions, provider: AutomationsConfigProvider) {
    this.#options = options;
    this.#provider = provider;
  }

  handleEvent(event: AutomationEvent, payload: AutomationEventPayload): void {
    const due = findDueActions(this.#provider, 'flow', event, payload);
    // Leaves before the variables are built, which would be wasted work for an event that no flow
    // waits for.
    if (due.length === 0) return;
    const variables = buildEnvFromPayload(event, payload);
    // The check for taken words gets the flow and parameters as written, not as expanded, because
    // after expansion nothing shows which words came from a variable.
    const flows = due.map(({ matcher, action }) => ({
      ...originOf(event, matcher),
      flow: expandEnvVars(action.flow, variables),
      params: expandParams(action.params, variables),
      wait: action.wait,
      timeoutSeconds: action.timeoutSeconds,
      taken: wordsTakenIn([action.flow, ...Object.values(action.params ?? {})], matcher, payload, variables),
      sourceSessionId: payload.sessionId,
    }));
    this.#options.onFlowsReady?.(flows);
  }
}

/**
 * Only text values are expanded, and the names stay as written: { n: 3, who: "$X" } keeps the
 * number 3 and fills in who. Absent parameters stay undefined and don't become an empty object.
 */
function expandParams(params: FlowAction['params'], variables: Variables): FlowAction['params'] {
  if (!params) return undefined;
  const expand = (value: unknown) => (typeof value === 'string' ? expandEnvVars(value, variables) : value);
  return Object.fromEntries(Object.entries(params).map(([name, value]) => [name, expand(value) as typeof value]));
}

export class AirGroupHandler implements ActionHandler {
  readonly #options: ActionOptions;
  readonly #provider: AutomationsConfigProvider;

  constructor(options: ActionOptions, provider: AutomationsConfigProvider) {
    this.#options = options;
    this.#provider = provider;
  }

  handleEvent(event: AutomationEvent, payload: AutomationEventPayload): void {
    const due = findDueActions(this.#provider, 'air', event, payload);
    // Canvas and group are passed on exactly as configured; unlike a flow's slug, they take no
    // variables.
    const groups = due.map(({ matcher, action: { canvas, group } }) => ({
      ...originOf(event, matcher),
      canvas,
      group,
      sourceSessionId: payload.sessionId,
    }));
    if (groups.length > 0) this.#options.onAirGroupsReady?.(groups);
  }
}

export class EventLogHandler implements ActionHandler {
  readonly #logger: AutomationEventLogger;

  constructor({ workspaceRootPath, onEventLost }: ActionOptions) {
    this.#logger = new AutomationEventLogger(workspaceRootPath);
    // Set before the first event can be logged, so that a loss is reported from the start.
    this.#logger.onEventLost = onEventLost;
  }

  /**
   * Works on a copy, so other handlers given the same payload still find the tool's response in
   * it. A payload without data stays without data.
   */
  handleEvent(type: AutomationEvent, payload: AutomationEventPayload): void {
    const { sessionId, workspaceId, timestamp } = payload;
    // What tools answer can hold keys, and is in the chat.
    const data = { ...payload, data: payload.data && { ...payload.data, tool_response: undefined } };
    // The duration runs from the event's own timestamp to now, so that timestamp must be in
    // milliseconds since the epoch. Results are empty because no action is run here.
    this.#logger.log({ type, sessionId, workspaceId, data, results: [], durationMs: Date.now() - timestamp });
  }

  dispose(): void {
    this.#logger.dispose();
  }
}
