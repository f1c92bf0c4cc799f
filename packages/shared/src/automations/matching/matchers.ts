import { attempt } from '@velto/core/attempt';
import { compact } from '../../utils/compact.ts';
import { UNSPACED } from '../../utils/unspaced.ts';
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

type Matchers = readonly AutomationMatcher[];

function matchWithContext(all: Matchers, event: string, context: MatchContext): AutomationMatcher[] {
  const { matchValue, payload, now } = context;
  const matchers = all.filter(({ enabled }) => enabled !== false);
  const isTick = event === 'SchedulerTick';
  const fitting = new Set(
    isTick
      ? []
      : findFitting(
          matchers.flatMap(({ matcher }) => matcher || []),
          matchValue,
        ),
  );
  return matchers.filter(({ matcher, cron, timezone, conditions = [] }) => {
    const fits = isTick ? cron && matchesCron(cron, timezone, now) : !matcher || fitting.has(matcher);
    return fits && evaluateConditions(conditions, { payload, matcherTimezone: timezone, now: new Date(now) });
  });
}

/**
 * Others choose the text, and the check of the file knows only the plainest of the patterns that never end. Watching
 * the clock takes longer than most patterns do, so they are tested together until one of them has to be told apart.
 */
function findFitting(patterns: string[], text: string): string[] {
  if (patterns.length === 0) return [];
  try {
    return withinTime(CHECK_TIME_MS, () => patterns.filter((pattern) => fits(pattern, text)));
  } catch {
    const middle = Math.ceil(patterns.length / 2);
    if (middle === patterns.length) return [];
    return [patterns.slice(0, middle), patterns.slice(middle)].flatMap((half) => findFitting(half, text));
  }
}

function fits(pattern: string, text: string): boolean {
  return attempt(() => new RegExp(pattern).test(text), false);
}

export function matchSdk(matchers: Matchers, event: string, input: AgentHookInput): AutomationMatcher[] {
  return matchWithContext(matchers, event, {
    matchValue: getMatchValue(event, input),
    payload: input,
    now: Date.now(),
  });
}

export function matchBusEvent(matchers: Matchers, event: string, payload: AutomationEventPayload): AutomationMatcher[] {
  return matchWithContext(matchers, event, {
    matchValue: getMatchValue(event, (isAgentEvent(event) && payload.data) || payload),
    // The event's own fields win, or a sender could call itself `verified`.
    payload: { ...payload.data, ...compact(payload) },
    // All handlers judge by the same moment, also when the minute turns between two of them.
    now: payload.timestamp,
  });
}

interface DueAction<Type extends KnownAction['type']> {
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
  const ofType = ({ actions }: AutomationMatcher) => actions.filter((action) => isAction(action, type));
  const matchers = provider.getMatchersForEvent(event).filter((matcher) => ofType(matcher).length > 0);
  return matchBusEvent(matchers, event, payload).flatMap((matcher) =>
    ofType(matcher).map((action) => ({ matcher, action })),
  );
}

const REFERENCE = new RegExp(`(?<=^|[\\s(${UNSPACED}])@([a-z][a-z0-9-]*)`, 'giu');

/** The sources and skills that a prompt names with "@", each once. */
export function parsePromptReferences(prompt: string): { mentions: string[] } {
  const names = [...prompt.matchAll(REFERENCE)].map((found) => found[1]!.toLowerCase());
  return { mentions: [...new Set(names)] };
}
