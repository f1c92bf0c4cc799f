/*
 * Translates between the text of the preferences file and a flat form of five strings. City and
 * country are nested under location in the file, and both directions bridge that. Reading
 * tolerates bad content by showing empty fields, while writing starts from the current file so
 * that keys unknown to the form survive.
 */
import { isRecord } from '@velto/shared/utils/is-record';

export type PreferenceField = 'name' | 'timezone' | 'city' | 'country' | 'notes';
export type PreferencesFormState = Record<PreferenceField, string>;

function parse(content: string): Record<string, unknown> {
  try {
    const file: unknown = JSON.parse(content);
    return isRecord(file) ? file : {};
  } catch {
    // The server keeps a copy of such a file before it writes another.
    return {};
  }
}

const locationOf = ({ location }: Record<string, unknown>) => (isRecord(location) ? location : {});
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function readPreferencesForm(content: string): PreferencesFormState {
  const file = parse(content);
  const { city, country } = locationOf(file);
  return {
    name: textOf(file.name),
    timezone: textOf(file.timezone),
    city: textOf(city),
    country: textOf(country),
    notes: textOf(file.notes),
  };
}

/** Only what the user changed: an agent may have written the other fields meanwhile. */
export function applyPreferenceChanges(content: string, changes: Partial<PreferencesFormState>, now: number): string {
  const file = parse(content);
  const location = locationOf(file);
  // An emptied field is removed and not stored as "". If city was the sole key in location,
  // clearing it leaves no keys, location becomes undefined and JSON.stringify drops it.
  for (const [field, text] of Object.entries(changes)) {
    const owner = field === 'city' || field === 'country' ? location : file;
    if (text) owner[field] = text;
    else delete owner[field];
  }
  return JSON.stringify(
    { ...file, location: Object.keys(location).length > 0 ? location : undefined, updatedAt: now },
    null,
    2,
  );
}
