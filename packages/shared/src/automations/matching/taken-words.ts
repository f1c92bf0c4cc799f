import { reachOf, shortestReach, type Reach } from '../../permissions/reach.ts';
import { ORIGIN, type AutomationEventPayload, type TakenWords } from '../events.ts';
import type { AutomationMatcher } from '../schema.ts';
import { listReferences, variableName, type Variables } from './variables.ts';

/** By variable; those that are missing hold the user's own words, or nobody's. */
function reachesOf(payload: AutomationEventPayload): Partial<Record<string, Reach>> {
  const { words, data: ofData, folder } = payload[ORIGIN] ?? {};
  const { data = {}, sessionName, ...own } = payload;
  const reachIn = (fields: object, find: (value: unknown) => Reach) =>
    Object.fromEntries(Object.entries(fields).map(([field, value]) => [variableName(field), find(value)]));
  const ofName = reachOf(sessionName, words);
  const reaches: Partial<Record<string, Reach>> = {
    ...reachIn(data, (value) => (value === folder ? reachOf(value, words) : ofData)),
    ...reachIn(own, (value) => reachOf(value, words)),
    VELTO_SESSION_NAME: ofName,
    VELTO_SESSION_METADATA: ofName,
  };
  return { ...reaches, VELTO_EVENT_DATA: shortestReach(Object.values(reaches)) };
}

/**
 * The words of agents that an event brings into texts of an automation. What the automation itself names, as "urgent"
 * in its pattern, the user has written there.
 */
export function wordsTakenIn(
  texts: readonly unknown[],
  { matcher, conditions }: Pick<AutomationMatcher, 'matcher' | 'conditions'>,
  payload: AutomationEventPayload,
  values: Variables,
): TakenWords | undefined {
  const reaches = reachesOf(payload);
  const named = new Set(texts.flatMap((text) => (typeof text === 'string' ? listReferences(text) : [])));
  const ofAgents = [...named].filter((name) => reaches[name]);
  if (ofAgents.length === 0) return undefined;
  const own = new Set(JSON.stringify([values.VELTO_EVENT, matcher, conditions]).split(/[^\p{L}\p{N}_:-]+/u));
  const variables = ofAgents.filter((name) => !own.has(values[name] ?? ''));
  const reach = shortestReach(variables.map((name) => reaches[name]));
  return reach && { reach, variables };
}
