import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '@velto/shared/interceptor/replace-file';

/**
 * A browser offers to keep passwords, addresses and translations. Our windows are no web pages: the key of a model
 * must not end up in the browser's own password store.
 */
const OURS = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_enabled: false, exit_type: 'Normal' },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // Calling a host ahead of need escapes a frame's content policy, and a host's name can carry data.
  net: { network_prediction_options: 2 },
  // A zoom of the browser's own would stack on ours.
  partition: { per_host_zoom_levels: null },
  browser: { has_seen_welcome_page: true },
};

type Json = Record<string, unknown>;

const isObject = (value: unknown): value is Json =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

function mergePreferences(stored: Json, ours: Json): Json {
  const merged = { ...stored };
  for (const [key, value] of Object.entries(ours)) {
    merged[key] = isObject(value) ? mergePreferences(isObject(stored[key]) ? stored[key] : {}, value) : value;
  }
  return merged;
}

/** Only before the browser starts: while it runs, it writes the file itself. */
export function preparePreferences(profileDir: string): void {
  const folder = join(profileDir, 'Default');
  const file = join(folder, 'Preferences');
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // A first start, or a file that the browser would throw away too.
  }
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  replaceFile(file, JSON.stringify(mergePreferences(isObject(stored) ? stored : {}, OURS)));
}
