/*
 * Turns the parsed JSON of the automations file into one flat list, in the order of the file.
 * parseAutomationsConfig walks the array of each event and hands its object entries to toItem,
 * which takes a text field only when it really is a string. A container of the wrong shape is
 * passed over, and a matcher that has no action of a shown type gives no item.
 */
import type { AutomationCondition } from '@velto/shared/automations/condition-schema';
import { deriveAutomationName } from '@velto/shared/automations/name';
import type { AutomationMatcher } from '@velto/shared/automations/schema';
import type { AutomationAction, AutomationListItem } from './types.ts';

type Entry = Record<string, unknown>;

const SHOWN_ACTIONS: readonly unknown[] = ['prompt', 'webhook', 'deny', 'flow', 'air'];

const isEntry = (value: unknown): value is Entry => typeof value === 'object' && value !== null;
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const entriesOf = (value: unknown): Entry[] => (Array.isArray(value) ? value.filter(isEntry) : []);

function toItem(event: string, matcher: Entry, matcherIndex: number, position: number): AutomationListItem | undefined {
  // Kept apart from `actions`, because the name is derived from the entries of unshown types too.
  const written = entriesOf(matcher.actions) as AutomationMatcher['actions'];
  const actions = written.filter(({ type }) => SHOWN_ACTIONS.includes(type)) as AutomationAction[];
  if (actions.length === 0) return undefined;
  const storedId = textOf(matcher.id);
  return {
    id: storedId ?? `${event}-${position}`,
    storedId,
    event,
    matcherIndex,
    name: deriveAutomationName(event, { name: textOf(matcher.name), actions: written }),
    enabled: matcher.enabled !== false,
    matcher: textOf(matcher.matcher),
    cron: textOf(matcher.cron),
    timezone: textOf(matcher.timezone),
    permissionMode: textOf(matcher.permissionMode) as AutomationListItem['permissionMode'],
    labels: Array.isArray(matcher.labels) ? matcher.labels.map(String) : undefined,
    conditions: matcher.conditions ? (entriesOf(matcher.conditions) as unknown as AutomationCondition[]) : undefined,
    actions,
    telegramTopic: textOf(matcher.telegramTopic)?.trim() || undefined,
  };
}

/** Takes the file as it is written, which no schema has checked: what can't be read is left out. */
export function parseAutomationsConfig(json: unknown): AutomationListItem[] {
  if (!isEntry(json) || !isEntry(json.automations)) return [];
  const items: AutomationListItem[] = [];
  for (const [event, matchers] of Object.entries(json.automations)) {
    if (!Array.isArray(matchers)) continue;
    for (const [index, matcher] of matchers.entries()) {
      // `index` counts all entries of this event, `items.length` the items kept so far over all
      // events. If an earlier event gave 2 items and entry 0 here is skipped, entry 1 gets
      // matcherIndex 1 and, without an id of its own, an id ending in `-2`.
      const item = isEntry(matcher) && toItem(event, matcher, index, items.length);
      if (item) items.push(item);
    }
  }
  return items;
}
