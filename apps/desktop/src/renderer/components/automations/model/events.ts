/*
 * Turns events, matchers and conditions into what the automation screens show. Events are sorted
 * into categories and given translated names, a trigger is summed up in one line, and a tree of
 * conditions is flattened into indented lines. The texts are built on each call with the current
 * language, so a caller shouldn't keep them across a language change.
 */
import type { AutomationCondition, StateCondition, TimeCondition } from '@velto/shared/automations/condition-schema';
import { DEPRECATED_EVENT_ALIASES, VALID_EVENTS, VALID_WEEKDAYS } from '@velto/shared/automations/constants';
import { i18n } from '@velto/shared/i18n/instance';
import { describeCron, nameWeekdays } from '../../../lib/automations/cron.ts';
import type { AutomationListItem, AutomationTrigger } from '../../../lib/automations/types.ts';

/**
 * The keys become the EventCategory type and with it the keys of the tables for icons and badges.
 * Each event belongs in one list, as the lookup stops at the first hit.
 */
const EVENTS_BY_CATEGORY = {
  scheduled: ['SchedulerTick'],
  external: ['ExternalEvent'],
  label: ['LabelAdd', 'LabelRemove', 'LabelConfigChange'],
  permission: ['PermissionModeChange', 'PermissionRequest'],
  flag: ['FlagChange'],
  todo: ['TodoStateChange', 'SessionStatusChange'],
  'agent-pre': ['PreToolUse', 'UserPromptSubmit', 'Setup', 'PreCompact', 'SubagentStart'],
  'agent-post': ['PostToolUse', 'SessionEnd', 'SubagentStop', 'Stop'],
  'agent-error': ['PostToolUseFailure'],
  session: ['SessionStart', 'Notification'],
};

export type EventCategory = keyof typeof EVENTS_BY_CATEGORY | 'other';

/**
 * Searches the lists by event name. An event found in none of them, such as one from a config with
 * an unknown name, is 'other'.
 */
export const getEventCategory = (event: AutomationTrigger): EventCategory =>
  (Object.entries(EVENTS_BY_CATEGORY).find(([, events]) => events.includes(event))?.[0] as EventCategory) ?? 'other';

/**
 * A deprecated name is shown under the name of the event that replaced it. One that isn't valid
 * has no translation, so it is shown as written.
 */
export const getEventDisplayName = (event: AutomationTrigger): string =>
  VALID_EVENTS.includes(event) ? i18n.t(`automations.event.${DEPRECATED_EVENT_ALIASES[event] ?? event}`) : event;

export const isClaudeOnlyEvent = (event: AutomationTrigger): boolean =>
  ['Notification', 'SubagentStart', 'SubagentStop', 'Setup'].includes(event);

/** What fires it, in one line. Made when it is drawn, so that it follows the language. */
export function deriveAutomationSummary({ event, cron, matcher }: AutomationListItem): string {
  // A tick without a cron falls through and is shown by its name like the rest.
  if (event === 'SchedulerTick' && cron) return describeCron(cron);
  return matcher ? `${getEventDisplayName(event)}: ${matcher}` : getEventDisplayName(event);
}

/**
 * One open end is filled in: after 09:00 without a before reads "09:00–24:00". With neither, the
 * span is undefined and drops out of the joined line, as do other empty parts.
 */
function describeTime({ after, before, weekday = [], timezone }: TimeCondition): string {
  const span = (after || before) && `${after ?? '00:00'}–${before ?? '24:00'}`;
  // Day names become numbers counted from 1, the form nameWeekdays takes: the first and third of
  // the valid weekdays give "1,3".
  const days = nameWeekdays(weekday.map((day) => VALID_WEEKDAYS.indexOf(day) + 1).join());
  return [span, days, timezone].filter(Boolean).join(' · ');
}

/**
 * Tests which key is present, not its value, so a condition on false or null is still described.
 * What remains is a change, where a missing side is written as *: { to: "done" } reads "* →
 * "done"".
 */
function describeState(state: StateCondition): string {
  const write = (value: unknown) => JSON.stringify(value) ?? '*';
  if ('value' in state) return `${state.field} = ${write(state.value)}`;
  if ('not_value' in state) return `${state.field} ≠ ${write(state.not_value)}`;
  if ('contains' in state) return `${state.field} ${i18n.t('automations.condition.contains')} ${write(state.contains)}`;
  return `${state.field}: ${write(state.from)} → ${write(state.to)}`;
}

/**
 * Walks depth first, so each heading comes right before its own children, which are one level
 * deeper. Time and state conditions are leaves; any other kind is a group that holds further
 * conditions. No conditions give an empty list.
 */
export function flattenConditions(
  conditions: AutomationCondition[] = [],
  depth = 0,
): { depth: number; text: string }[] {
  return conditions.flatMap((entry) => {
    if (entry.condition === 'time') return { depth, text: describeTime(entry) };
    if (entry.condition === 'state') return { depth, text: describeState(entry) };
    const heading = { depth, text: i18n.t(`automations.condition.${entry.condition}`) };
    return [heading, ...flattenConditions(entry.conditions, depth + 1)];
  });
}
