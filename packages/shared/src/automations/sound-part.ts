import { attempt } from '@velto/core/attempt';
import { isRecord } from '../utils/is-record.ts';
import { VALID_EVENTS } from './constants.ts';
import { deriveAutomationName } from './name.ts';
import type { AutomationMatcher, AutomationsConfig } from './schema.ts';
import { validateAutomationsConfig } from './validation.ts';

type Stored = Record<string, unknown>;

export interface SoundPart {
  /** The file as if it had no slips. */
  file: Stored;
  config: AutomationsConfig;
  /** The names of what was left out, or holds as it was before. */
  wrong: string[];
}

interface Known {
  event: string;
  index: number;
  matcher: Stored;
}

const KNOWN_ACTIONS = new Set<unknown>(['prompt', 'webhook', 'flow', 'air', 'deny']);

const actionsOf = ({ actions }: Stored): Stored[] => (Array.isArray(actions) ? actions.filter(isRecord) : []);
const denies = (matcher: Stored) => actionsOf(matcher).some(({ type }) => type === 'deny');

const eventsOf = (file: unknown): Stored => (isRecord(file) && isRecord(file.automations) ? file.automations : {});

function listKnown(file: unknown): Known[] {
  return Object.entries(eventsOf(file)).flatMap(([event, list]) =>
    (Array.isArray(list) ? list : []).flatMap((matcher, index) =>
      isRecord(matcher) ? [{ event, index, matcher }] : [],
    ),
  );
}

function nameOf(event: string, matcher: unknown): string {
  return attempt(() => deriveAutomationName(event, matcher as AutomationMatcher)) || event;
}

/** The word "deny" can be misspelt as well; what nobody knows is kept, and does nothing. */
function isSound(event: string, matcher: unknown, before: Stored | undefined): boolean {
  if (!VALID_EVENTS.includes(event) || !validateAutomationsConfig({ automations: { [event]: [matcher] } }).valid) {
    return false;
  }
  const isKnown = ({ type }: Stored) => KNOWN_ACTIONS.has(type);
  return !before || !denies(before) || denies(matcher as Stored) || actionsOf(matcher as Stored).every(isKnown);
}

/** An object under a name that nobody reads is a misspelt one. The two others are of older versions. */
const isMisspelt = (file: Stored) =>
  Object.entries(file).some(
    ([name, value]) => !['settings', 'tasks', 'hooks'].includes(name) && typeof value === 'object' && value !== null,
  );

/**
 * What runs of a file in which somebody has made a slip: all else, and of what is wrong whatever denies a tool, as it
 * was when it was last sound. Undefined where the automations can't be found at all.
 */
export function findSoundPart(file: unknown, last: unknown): SoundPart | undefined {
  if (!isRecord(file) || !isRecord(file.automations ?? {})) return undefined;
  if (file.automations === undefined && isMisspelt(file)) return undefined;
  const known = listKnown(last);
  const ids = new Set(listKnown(file).map(({ matcher }) => matcher.id));
  const wrong: string[] = [];
  const automations: Record<string, unknown[]> = {};
  const add = (event: string, matchers: unknown[]) => (automations[event] ??= []).push(...matchers);
  const findBefore = (event: string, index: number, matcher: unknown): Known | undefined => {
    const id = isRecord(matcher) ? matcher.id : undefined;
    const same = id ? known.find((one) => one.matcher.id === id) : undefined;
    return same ?? known.find((one) => one.event === event && one.index === index && !ids.has(one.matcher.id));
  };

  for (const [event, list] of Object.entries(eventsOf(file))) {
    if (!Array.isArray(list)) {
      wrong.push(event);
      add(
        event,
        known.filter((one) => one.event === event && denies(one.matcher)).map(({ matcher }) => matcher),
      );
      continue;
    }
    add(event, []);
    for (const [index, matcher] of list.entries()) {
      const before = findBefore(event, index, matcher);
      if (isSound(event, matcher, before?.matcher)) {
        add(event, [matcher]);
        continue;
      }
      wrong.push(nameOf(event, matcher));
      if (before && denies(before.matcher)) add(before.event, [before.matcher]);
    }
  }
  const whole = { ...file, automations };
  const { config } = validateAutomationsConfig(whole);
  if (config) return { file: whole, config, wrong };
  // What is left are the few values beside the automations.
  const { settings } = isRecord(last) ? last : {};
  const mended = { automations, ...(settings !== undefined && { settings }) };
  const others = validateAutomationsConfig(mended).config;
  return others && { file: mended, config: others, wrong: [...wrong, 'settings'] };
}
