import { changeAutomationsFile, giveMissingIds } from '@velto/shared/automations/config-file';
import { VALID_EVENTS } from '@velto/shared/automations/constants';
import { generateShortId } from '@velto/shared/automations/paths';
import { validateAutomationsConfig } from '@velto/shared/automations/validation';
import { isRecord } from '@velto/shared/utils/is-record';

type RawMatcher = Record<string, unknown>;

export interface MatcherAddress {
  eventName: string;
  index: number;
  /** The automation that the window saw at that place. */
  matcherId?: string | null;
}

/** Answers what stands in the automation's place afterwards. */
export type MatcherEdit = (matcher: RawMatcher) => RawMatcher[];

export async function createAutomation(root: string, eventName: string, matcher: RawMatcher): Promise<void> {
  if (!VALID_EVENTS.includes(eventName)) throw new Error(`Unknown automation event: ${eventName}`);
  await changeAutomationsFile(root, (file) => {
    const events = (file.automations ??= {});
    if (isRecord(events)) {
      const existing = events[eventName] ?? [];
      // What is no list stays, and fails the check below.
      if (Array.isArray(existing))
        events[eventName] = [...existing, { ...matcher, id: matcher.id || generateShortId() }];
    }
    // What else is wrong in the file is no reason to refuse this one.
    const isListed = isRecord(events) && Array.isArray(events[eventName]);
    const { valid, errors } = validateAutomationsConfig(isListed ? { automations: { [eventName]: [matcher] } } : file);
    if (!valid) throw new Error(errors.join('\n'));
    return true;
  });
}

export async function withAutomationMatcher(root: string, address: MatcherAddress, edit: MatcherEdit): Promise<void> {
  const { eventName, index, matcherId } = address;
  await changeAutomationsFile(root, (file) => {
    const events = isRecord(file.automations) ? file.automations : {};
    const stored = events[eventName];
    const matchers: unknown[] = Array.isArray(stored) ? stored : [];
    // Since the window read the file, somebody may have put others before it, or taken some away.
    const place = matcherId ? matchers.findIndex((matcher) => isRecord(matcher) && matcher.id === matcherId) : index;
    const matcher = Number.isInteger(place) ? matchers[place] : undefined;
    if (!isRecord(matcher)) throw new Error(`Invalid automation reference: ${eventName}[${index}]`);
    matchers.splice(place, 1, ...edit(matcher));
    if (matchers.length === 0) delete events[eventName];
    giveMissingIds(file);
    return true;
  });
}

export function duplicate(matcher: RawMatcher): RawMatcher[] {
  const name = (typeof matcher.name === 'string' && matcher.name) || 'Untitled';
  return [matcher, { ...matcher, id: generateShortId(), name: `${name} Copy` }];
}
