/*
 * Reads and changes the triggers of a workspace in its `triggers.json`, by two separate paths.
 * Reading goes from the raw entries through `parseTrigger`, which turns each into a checked
 * trigger or a text saying what is wrong, and drops the bad ones with a warning. Saving and
 * deleting go through `changeEntries`, which works on the unparsed entries and writes the whole
 * file back. Both paths identify an entry by its trimmed id, so they agree on which one is meant.
 */
import { existsSync } from 'node:fs';
import type { Workspace } from '@velto/shared/config/types';
import {
  TRIGGER_ID_PATTERN,
  TRIGGER_TRANSPORTS,
  type TriggerAuth,
  type TriggerConfig,
} from '@velto/shared/protocol/automations';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { notePassedOverFile } from '@velto/shared/utils/disk/passed-over-files';
import { placeOf } from '@velto/shared/workspaces/places';
import { readToChange, saveSettings, withOthers } from '@velto/shared/workspaces/settings-file';
import { sessionLogger } from '../sessions/runtime-hooks.ts';

type TriggerWorkspace = Pick<Workspace, 'id' | 'rootPath'>;

interface TriggersFile {
  triggers: unknown[];
}

/**
 * Checks the outer shape alone. The entries stay `unknown`, so one odd entry does not make the
 * whole file unusable.
 */
const isTriggersFile = (value: unknown): value is TriggersFile => isRecord(value) && Array.isArray(value.triggers);
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const idOf = (entry: unknown) => (isRecord(entry) && textOf(entry.id)?.trim()) || '';

export const resolveTriggersConfigPath = ({ rootPath }: TriggerWorkspace): string => placeOf(rootPath, 'triggers.json');

/** Never fails, and one bad entry leaves the others usable. Nothing is cached: an edit holds from the next delivery. */
export function readTriggers(workspace: TriggerWorkspace): TriggerConfig[] {
  // The first usable entry with an id wins, even a disabled one: an enabled entry further down
  // with the same id is still ignored.
  const triggers = new Map<string, TriggerConfig>();
  for (const entry of readEntries(workspace).filter(isRecord)) {
    const trigger = parseTrigger(entry);
    // Takes the id as it is written, since a failed parse gives back only a text.
    const place = { workspaceId: workspace.id, id: entry.id };
    if (typeof trigger === 'string') sessionLogger().warn(`Ignoring trigger with ${trigger}`, place);
    else if (triggers.has(trigger.id)) sessionLogger().warn('Ignoring duplicate trigger id', place);
    else triggers.set(trigger.id, trigger);
  }
  return [...triggers.values()];
}

function readEntries(workspace: TriggerWorkspace): unknown[] {
  const path = resolveTriggersConfigPath(workspace);
  // A workspace without the file simply has no triggers, so this gives no warning.
  if (!existsSync(path)) return [];
  try {
    const file = withOthers(workspace.rootPath, 'triggers.json', readJsonFileSync(path));
    if (isTriggersFile(file)) return file.triggers;
    sessionLogger().warn('Ignoring triggers.json with no triggers array', workspace.id);
  } catch (error) {
    sessionLogger().warn('Ignoring unreadable triggers.json', workspace.id, error);
  }
  // Reached both by a file of the wrong shape and by one that could not be read; a good one has
  // returned above.
  notePassedOverFile(path);
  return [];
}

/** The trigger, or what is wrong with the entry. */
export function parseTrigger(entry: Record<string, unknown>): TriggerConfig | string {
  const id = idOf(entry);
  if (!TRIGGER_ID_PATTERN.test(id)) return 'a missing or unusable id';
  // `find` gives back the known literal, so the type narrows without a cast. The match is exact:
  // "Webhook" is not "webhook".
  const transport = TRIGGER_TRANSPORTS.find((known) => known === entry.transport);
  if (!transport) return 'an unknown transport';
  const url = textOf(entry.url);
  if (transport !== 'webhook' && url === undefined) return 'no url';
  // A missing `enabled` counts as on. `Number.isFinite` does not convert, so an interval written
  // as "30" in quotes becomes undefined.
  return {
    id,
    name: textOf(entry.name),
    enabled: entry.enabled !== false,
    transport,
    url,
    typeHeader: textOf(entry.typeHeader)?.toLowerCase(),
    typePath: textOf(entry.typePath),
    intervalSeconds: Number.isFinite(entry.intervalSeconds) ? (entry.intervalSeconds as number) : undefined,
    auth: parseAuth(entry),
  };
}

/**
 * Who writes one wants to be protected. After a slip in it, as "Header" or "hmac", the signature is looked for in a
 * header without a name, which no delivery has.
 */
function parseAuth(entry: Record<string, unknown>): TriggerAuth | undefined {
  // Any key that starts with "auth" in any case counts as an attempt, such as "Auth" or
  // "authentication". A null value counts as none.
  const [name, raw] = Object.entries(entry).find(([key, value]) => /^auth/i.test(key) && value != null) ?? [];
  if (name === undefined) return undefined;
  const { kind, header, prefix } = isRecord(raw) ? raw : {};
  const isUsable = name === 'auth' && kind === 'hmac-sha256';
  return {
    kind: 'hmac-sha256',
    header: (isUsable && textOf(header)?.trim().toLowerCase()) || '',
    prefix: textOf(prefix),
  };
}

export const findEnabledTrigger = (workspace: TriggerWorkspace, triggerId: string): TriggerConfig | undefined =>
  readTriggers(workspace).find(({ id, enabled }) => enabled && id === triggerId);

/** An edited trigger keeps its place. */
export function saveTrigger(workspace: TriggerWorkspace, trigger: TriggerConfig): void {
  changeEntries(workspace, (entries) => {
    // The first match is replaced as a whole, so keys that the given trigger lacks are not carried
    // over. `with` makes a copy of the array.
    const index = entries.findIndex((entry) => idOf(entry) === trigger.id);
    return index < 0 ? [...entries, trigger] : entries.with(index, trigger);
  });
}

export function deleteTrigger(workspace: TriggerWorkspace, triggerId: string): void {
  // Removes each entry with this id. If a duplicate stayed behind, it would take the place of the
  // deleted one at the next read.
  changeEntries(workspace, (entries) => entries.filter((entry) => idOf(entry) !== triggerId));
}

/** On the entries as they are written: those that reading skips are still the user's. */
function changeEntries(workspace: TriggerWorkspace, change: (entries: unknown[]) => unknown[]): void {
  const file = readToChange(workspace.rootPath, 'triggers.json', isTriggersFile) ?? { version: 1, triggers: [] };
  // The spread comes first, so other top-level keys of the file survive and only `triggers` is
  // replaced. Fields that are undefined are left out of the JSON.
  const text = `${JSON.stringify({ ...file, triggers: change(file.triggers) }, null, 2)}\n`;
  saveSettings(workspace.rootPath, 'triggers.json', text);
}
