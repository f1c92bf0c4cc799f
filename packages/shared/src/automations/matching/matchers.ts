import { CHECK_TIME_MS, withinTime } from '../../permissions/commands/within-time.ts';
import { isAction, type KnownAction } from '../action-schema.ts';
import type { AutomationEvent } from '../constants.ts';
import {
  type AgentHookInput,
  type AutomationEventPayload,
  type AutomationsConfigProvider,
  isAgentEvent,
} from '../events.ts';
import type { AutomationMatcher } from '../schema.ts';
import { evaluateConditions } from './conditions.ts';
import { matchesCron } from './cron.ts';

/** The field that an automation's pattern is tested against; for the other events it is the empty text. */
const TESTED_FIELDS: Partial<Record<string, string>> = {
  LabelAdd: 'label',
  LabelRemove: 'label',
  PermissionModeChange: 'newMode',
  FlagChange: 'isFlagged',
  SessionStatusChange: 'newState',
  ExternalEvent: 'subject',
  PreToolUse: 'tool_name',
  PostToolUse: 'tool_name',
  PostToolUseFailure: 'tool_name',
  PermissionRequest: 'tool_name',
  Notification: 'message',
  SessionStart: 'source',
  SubagentStart: 'agent_type',
  SubagentStop: 'agent_type',
} satisfies Partial<Record<AutomationEvent, string>>;

function getMatchValue(event: string, fields: Record<string, unknown>): string {
  const field = TESTED_FIELDS[event];
  const value = field && fields[field];
  if (event === 'FlagChange') return String(value === true);
  return typeof value === 'string' ? value : '';
}

interface MatchContext {
  matchValue: string;
  payload: Record<string, unknown>;
  now: number;
}

function matcherMatchesWithContext(matcher: AutomationMatcher, event: string, context: MatchContext): boolean {
  const { enabled, cron, timezone, conditions = [] } = matcher;
  const { matchValue, payload, now } = context;
  if (enabled === false) return false;
  const fits =
    event === 'SchedulerTick' ? cron && matchesCron(cron, timezone, now) : matchesPattern(matcher.matcher, matchValue);
  return Boolean(fits) && evaluateConditions(conditions, { payload, matcherTimezone: timezone, now: new Date(now) });
}

/** Others choose the text, and the check of the file knows only the plainest of the patterns that never end. */
function matchesPattern(pattern: string | undefined, text: string): boolean {
  try {
    return !pattern || withinTime(CHECK_TIME_MS, () => new RegExp(pattern).test(text));
  } catch {
    return false;
  }
}

export function matcherMatchesSdk(matcher: AutomationMatcher, event: string, input: AgentHookInput): boolean {
  const context = { matchValue: getMatchValue(event, input), payload: input, now: Date.now() };
  return matcherMatchesWithContext(matcher, event, context);
}

export function matcherMatchesBusEvent(
  matcher: AutomationMatcher,
  event: string,
  payload: AutomationEventPayload,
): boolean {
  const own = Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined));
  return matcherMatchesWithContext(matcher, event, {
    matchValue: getMatchValue(event, (isAgentEvent(event) && payload.data) || payload),
    // The event's own fields win, or a sender could call itself `verified`.
    payload: { ...payload.data, ...own },
    // All handlers judge by the same moment, also when the minute turns between two of them.
    now: payload.timestamp,
  });
}

export interface DueAction<Type extends KnownAction['type']> {
  matcher: AutomationMatcher;
  action: Extract<KnownAction, { type: Type }>;
}

/** The actions of one kind that an event sets off, in the order of the file. */
export function findDueActions<Type extends KnownAction['type']>(
  provider: AutomationsConfigProvider,
  type: Type,
  event: AutomationEvent,
  payload: AutomationEventPayload,
): DueAction<Type>[] {
  return provider.getMatchersForEvent(event).flatMap((matcher) => {
    const actions = matcher.actions.filter((action) => isAction(action, type));
    if (actions.length === 0 || !matcherMatchesBusEvent(matcher, event, payload)) return [];
    return actions.map((action) => ({ matcher, action }));
  });
}

/** The sources and skills that a prompt names with "@", each once. */
export function parsePromptReferences(prompt: string): { mentions: string[] } {
  const names = [...prompt.matchAll(/(?<=^|[\s(])@([a-z][a-z0-9-]*)/gi)].map((found) => found[1]!.toLowerCase());
  return { mentions: [...new Set(names)] };
}
