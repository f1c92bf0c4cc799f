/*
 * Judges whether a list of conditions holds for one payload at one moment. All entries must hold;
 * each goes to the evaluator of its kind, and `and`, `or` and `not` come back through the same
 * dispatcher one level deeper. The context is handed down unchanged, so nested conditions see the
 * same payload and zone. Times are compared as minutes of the day, state fields by strict
 * equality.
 */
import type { AutomationCondition, LogicalCondition, StateCondition, TimeCondition } from '../condition-schema.ts';
import { MAX_CONDITION_DEPTH_EXCLUSIVE, VALID_WEEKDAYS } from '../constants.ts';

export interface ConditionContext {
  payload: Record<string, unknown>;
  matcherTimezone?: string;
  now?: Date;
}

/** 1 is Monday, 7 is Sunday. */
const weekdayNumber = (name: string) => (VALID_WEEKDAYS as readonly string[]).indexOf(name) + 1;

/**
 * A change sits under two payload keys: for `permissionMode`, `from` is compared with `oldMode`
 * and `to` with `newMode`. Fields not listed here use their own name for both.
 */
const TRANSITION_FIELDS = new Map([
  ['permissionMode', { from: 'oldMode', to: 'newMode' }],
  ['sessionStatus', { from: 'oldState', to: 'newState' }],
]);

/**
 * An empty list holds. Without `now` in the context, each time condition reads the clock itself.
 */
export function evaluateConditions(conditions: readonly AutomationCondition[], context: ConditionContext): boolean {
  return conditions.every((condition) => evaluateCondition(condition, context, 0));
}

function evaluateCondition(condition: AutomationCondition, context: ConditionContext, depth: number): boolean {
  // Ends the recursion: a condition at the limit counts as false without being looked at.
  if (depth >= MAX_CONDITION_DEPTH_EXCLUSIVE) return false;
  if (condition.condition === 'time') return evaluateTimeCondition(condition, context);
  if (condition.condition === 'state') return evaluateStateCondition(condition, context);
  return evaluateLogicalCondition(condition, context, depth);
}

function evaluateLogicalCondition(logical: LogicalCondition, context: ConditionContext, depth: number): boolean {
  const holds = (condition: AutomationCondition) => evaluateCondition(condition, context, depth + 1);
  if (logical.condition === 'and') return logical.conditions.every(holds);
  if (logical.condition === 'or') return logical.conditions.some(holds);
  // Holds when none of them does, so also for an empty list.
  return logical.condition === 'not' && !logical.conditions.some(holds);
}

function evaluateTimeCondition(condition: TimeCondition, { now, matcherTimezone }: ConditionContext): boolean {
  const { hour, minute, weekday } = getTimeInTimezone(now ?? new Date(), condition.timezone ?? matcherTimezone);
  if (condition.weekday?.length && !condition.weekday.some((name) => weekdayNumber(name) === weekday)) return false;
  const current = hour * 60 + minute;
  const after = condition.after ? parseTimeToMinutes(condition.after) : 0;
  const before = condition.before ? parseTimeToMinutes(condition.before) : Infinity;
  // 22:00 to 06:00 is 1320 > 360 and wraps, so 00:30 (30) passes as less than 360. The end is
  // excluded, and equal bounds make an empty window. A missing `before` is Infinity, so `after`
  // alone never wraps.
  const wrapsPastMidnight = after > before;
  return wrapsPastMidnight ? current >= after || current < before : current >= after && current < before;
}

function evaluateStateCondition(condition: StateCondition, { payload }: ConditionContext): boolean {
  const read = (key: string) => (Object.hasOwn(payload, key) ? payload[key] : undefined);
  const { field, from, to, contains, not_value: notValue, value } = condition;
  if (from !== undefined || to !== undefined) {
    const keys = TRANSITION_FIELDS.get(field) ?? { from: field, to: field };
    return (to === undefined || to === read(keys.to)) && (from === undefined || from === read(keys.from));
  }
  const actual = read(field);
  // A missing field fails here, even for `not_value`. `read` takes own keys only, or `constructor`
  // would be found on the prototype.
  if (actual === undefined) return false;
  if (contains !== undefined) return Array.isArray(actual) && actual.includes(contains);
  return notValue === undefined ? actual === value : actual !== notValue;
}

export function parseTimeToMinutes(text: string): number {
  const [hours = 0, minutes = 0] = text.split(':').map(Number);
  return hours * 60 + minutes;
}

/** In the host's own zone where none is given, or one that the host does not know. */
export function getTimeInTimezone(instant: Date, timeZone?: string): { hour: number; minute: number; weekday: number } {
  const local = { hour: instant.getHours(), minute: instant.getMinutes(), weekday: instant.getDay() || 7 };
  if (!timeZone) return local;
  try {
    // `h23` gives midnight as 0; as 24 it would count as minute 1440.
    const fields = { hour: 'numeric', minute: 'numeric', weekday: 'short', hourCycle: 'h23' } as const;
    const parts = new Intl.DateTimeFormat('en-US', { timeZone, ...fields }).formatToParts(instant);
    const part = (name: string) => parts.find(({ type }) => type === name)?.value ?? '';
    const weekday = weekdayNumber(part('weekday').slice(0, 3).toLowerCase());
    return { hour: Number(part('hour')), minute: Number(part('minute')), weekday };
  } catch {
    return local;
  }
}
