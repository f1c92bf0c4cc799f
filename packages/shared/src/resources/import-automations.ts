/*
 * Merges the automations of a bundle into the automations.json of a workspace. Reading, merging,
 * validating and saving happen under the config lock, and the merge works in memory, so a refused
 * result leaves the settings as they were. Ids that were overwritten are collected on the way.
 * After a successful save, a second step under another lock removes their lines from the history
 * and the retry queue.
 */
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import {
  AUTOMATIONS_CONFIG_FILE,
  AUTOMATIONS_HISTORY_FILE,
  AUTOMATIONS_RETRY_QUEUE_FILE,
} from '../automations/constants.ts';
import { withConfigMutex, withMutex } from '../automations/locks.ts';
import { resolveAutomationsConfigPath } from '../automations/paths.ts';
import { validateAutomationsConfig } from '../automations/validation.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { placeOf } from '../workspaces/places.ts';
import { saveSettings, withOthers } from '../workspaces/settings-file.ts';
import type { AutomationBundleEntry, ResourceImportBucket, ResourceImportMode } from './types.ts';

type Matcher = Record<string, unknown>;

/** `automations.json` as its author wrote it. */
interface AutomationsFile {
  version?: number;
  automations?: Record<string, Matcher[]>;
  /**
   * Fields unknown here are carried through the merge into the saved file.
   */
  [field: string]: unknown;
}

/** All of them are written together, or none. */
export async function importAutomations(
  root: string,
  entries: readonly AutomationBundleEntry[],
  mode: ResourceImportMode,
): Promise<ResourceImportBucket> {
  const bucket: ResourceImportBucket = { imported: [], skipped: [], failed: [], warnings: [] };
  const replaced = new Set<string>();
  // Replaces the lists instead of adding to them, because the merge has already noted entries as
  // imported before validation or saving can fail.
  const failAll = (error: string) => {
    bucket.imported = [];
    bucket.failed = entries.map((entry) => ({ id: labelOf(entry), error }));
  };
  // From reading to renaming, or an automation that is saved meanwhile would be lost.
  await withConfigMutex(root, () => {
    const file = readExisting(root, mode, bucket.warnings);
    // A string is the reason why there is nothing to merge into. This leaves the callback alone;
    // the code after the lock still runs and sees the failed entries.
    if (typeof file === 'string') return failAll(file);
    const merged = mergeEntries(file, entries, mode, bucket, replaced);
    // Checks the whole merged file, not just the new entries, before a byte of it is saved.
    const { valid, errors } = validateAutomationsConfig(merged);
    if (!valid) {
      bucket.skipped = [];
      return failAll(`Merged automations config is invalid: ${errors.join('; ')}`);
    }
    try {
      saveSettings(root, AUTOMATIONS_CONFIG_FILE, `${JSON.stringify(merged, null, 2)}\n`);
    } catch (error) {
      failAll(`Failed to write automations.json: ${(error as Error).message}`);
    }
  });
  // If saving failed, the old automations are still in force and their runs must stay, hence the
  // look at the failed entries.
  if (replaced.size > 0 && bucket.failed.length === 0) {
    await forgetRuns(root, replaced);
    bucket.warnings.push(`Cleared history/retry entries for ${replaced.size} overwritten automation(s)`);
  }
  return bucket;
}

/** The file to merge into, or why there is none. */
function readExisting(root: string, mode: ResourceImportMode, warnings: string[]): AutomationsFile | string {
  // Starting point when no file exists, and in overwrite mode also when the existing one cannot be
  // used.
  const fresh: AutomationsFile = { version: 2, automations: {} };
  const path = resolveAutomationsConfigPath(root);
  if (!existsSync(path)) return fresh;
  let content: unknown;
  try {
    content = withOthers(root, AUTOMATIONS_CONFIG_FILE, readJsonFileSync(path));
  } catch (error) {
    const { message } = error as Error;
    if (mode !== 'overwrite') return `Cannot read existing automations.json: ${message}`;
    warnings.push(`Existing automations.json is unreadable (${message}), starting fresh in overwrite mode`);
    // Copied before anything is saved: if the copy fails, its error ends the import and the
    // original stays untouched.
    keepCopy(path);
    return withOthers(root, AUTOMATIONS_CONFIG_FILE, fresh);
  }
  const { valid, errors } = validateAutomationsConfig(content);
  if (valid) return content as AutomationsFile;
  if (mode !== 'overwrite') return `Cannot merge into invalid existing automations.json: ${errors.join('; ')}`;
  warnings.push('Existing automations.json is invalid, starting fresh in overwrite mode');
  keepCopy(path);
  return withOthers(root, AUTOMATIONS_CONFIG_FILE, fresh);
}

/** One typo must not cost the user all automations that the bundle does not bring. */
function keepCopy(path: string): void {
  // The time in the name gives the copy of a later import a name of its own.
  copyFileSync(path, `${path}.unreadable-${Date.now()}`);
}

/**
 * Applies the entries in their order to a map of events and fills the bucket and the replaced ids
 * as it goes. The lists from the file are copied, not changed.
 */
function mergeEntries(
  file: AutomationsFile,
  entries: readonly AutomationBundleEntry[],
  mode: ResourceImportMode,
  bucket: ResourceImportBucket,
  replaced: Set<string>,
): AutomationsFile {
  const events = new Map(Object.entries(file.automations ?? {}));
  for (const entry of entries) {
    const { id, event, matcher } = entry;
    // Looks through all events, since the same id may be filed under another one here. It also
    // finds entries added earlier in this loop, so of two with the same id the first wins, or in
    // overwrite mode the last.
    const found = [...events].find(([, matchers]) => matchers.some((existing) => existing.id === id));
    if (found && mode !== 'overwrite') {
      bucket.skipped.push(labelOf(entry));
      continue;
    }
    if (found) {
      // Moving included: if X holds a1 and b2 and the bundle brings a1 under Y, X keeps b2 and a1
      // goes to the end of Y. An event left without matchers is dropped.
      const others = found[1].toSpliced(
        found[1].findIndex((existing) => existing.id === id),
        1,
      );
      if (others.length > 0) events.set(found[0], others);
      else events.delete(found[0]);
      replaced.add(id);
    }
    // The id comes after the spread, so the one of the entry wins over a differing one in the
    // matcher.
    events.set(event, [...(events.get(event) ?? []), { ...matcher, id }]);
    bucket.imported.push(labelOf(entry));
  }
  return { ...file, version: file.version ?? 2, automations: Object.fromEntries(events) };
}

/** What the replaced automations did is not the history of the new ones. */
async function forgetRuns(root: string, ids: ReadonlySet<string>): Promise<void> {
  await withMutex(root, () => {
    // In the history, "id" can name the automation too; in the retry queue that field is not
    // compared.
    filterJsonlByMatcherIds(placeOf(root, AUTOMATIONS_HISTORY_FILE), ids, ['id']);
    filterJsonlByMatcherIds(placeOf(root, AUTOMATIONS_RETRY_QUEUE_FILE), ids);
  });
}

function filterJsonlByMatcherIds(path: string, ids: ReadonlySet<string>, moreKeys: readonly string[] = []): void {
  const keys = ['matcherId', 'automationId', ...moreKeys];
  try {
    if (!existsSync(path)) return;
    const lines = readFileSync(path, 'utf8').split(/\r?\n/);
    // Blank lines go as well. If nothing is left, the file is written empty.
    const kept = lines.filter((line) => line.trim() && !namesOneOf(line, keys, ids));
    atomicWriteFileSync(path, kept.map((line) => `${line}\n`).join(''));
  } catch {
    // Leftover history lines name an automation that is gone; they do no harm.
  }
}

function namesOneOf(line: string, keys: readonly string[], ids: ReadonlySet<string>): boolean {
  try {
    const record: unknown = JSON.parse(line);
    return isRecord(record) && keys.some((key) => ids.has(record[key] as string));
  } catch {
    // A line that is not JSON names no automation and is therefore kept.
    return false;
  }
}

function labelOf({ id, name }: AutomationBundleEntry): string {
  return name || id;
}
