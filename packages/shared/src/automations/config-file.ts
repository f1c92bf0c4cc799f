import { isRecord } from '../utils/is-record.ts';
import { readToChange, saveSettings } from '../workspaces/settings-file.ts';
import { AUTOMATIONS_CONFIG_FILE } from './constants.ts';
import { withConfigMutex } from './locks.ts';
import { generateShortId } from './paths.ts';

/** `automations.json` as its author wrote it. Parsing it would drop whatever the schema does not know. */
type RawAutomationsFile = Record<string, unknown>;

export const readAutomationsFile = (root: string): RawAutomationsFile | undefined =>
  readToChange(root, AUTOMATIONS_CONFIG_FILE, isRecord);

/** Writes the file when `change` answers true. A file that can't be read fails the call and stays as it is. */
export function changeAutomationsFile(root: string, change: (file: RawAutomationsFile) => boolean): Promise<boolean> {
  return withConfigMutex(root, () => {
    const file = readAutomationsFile(root) ?? { version: 2, automations: {} };
    if (!change(file)) return false;
    saveSettings(root, AUTOMATIONS_CONFIG_FILE, `${JSON.stringify(file, null, 2)}\n`);
    return true;
  });
}

/** Answers whether any automation lacked an id of its own: who copies one in the file copies its id as well. */
export function giveMissingIds(file: RawAutomationsFile): boolean {
  const events = file.automations ?? file.tasks ?? file.hooks;
  const lists = isRecord(events) ? Object.values(events).filter(Array.isArray) : [];
  const taken = new Set<unknown>();
  let isChanged = false;
  for (const matcher of lists.flat().filter(isRecord)) {
    if (!matcher.id || taken.has(matcher.id)) {
      matcher.id = generateShortId();
      isChanged = true;
    }
    taken.add(matcher.id);
  }
  return isChanged;
}
