import type { EntityColor } from '../colors/types.ts';
import { getStoredStatus } from '../sessions/format/header.ts';
import { getLatestField, listSessionHeaders, updateSessionMetadata } from '../sessions/storage.ts';
import { readToChange } from '../workspaces/settings-file.ts';
import { toPlainLetters } from '../utils/plain-letters.ts';
import { settleAll } from '../utils/settle-all.ts';
import { getDefaultStatusConfig } from './defaults.ts';
import { loadStatusConfig, saveStatusConfig, STATUS_CONFIG_FILE, validateStatusConfig } from './store.ts';
import type { StatusCategory, StatusConfig, WorkspaceStatusConfig } from './types.ts';

/** Where sessions go when their status goes away. */
const FALLBACK_STATUS_ID = 'todo';

interface CreateStatusInput {
  label: string;
  color?: EntityColor;
  icon?: string;
  category: StatusCategory;
}

type StatusUpdates = Partial<CreateStatusInput>;

export function createStatus(root: string, input: CreateStatusInput): StatusConfig {
  return changeStatuses(root, ({ statuses }) => {
    const { label, color, icon, category } = input;
    // The order is one above the highest, so 0 to 4 gives 5; the -1 makes it 0 in an empty list.
    // An absent colour or icon is left out altogether.
    const status: StatusConfig = {
      id: findFreeId(label, statuses),
      label,
      ...(color && { color }),
      ...(icon && { icon }),
      category,
      isFixed: false,
      isDefault: false,
      order: Math.max(-1, ...statuses.map(({ order }) => order)) + 1,
    };
    statuses.push(status);
    return status;
  });
}

export function updateStatus(root: string, id: string, updates: StatusUpdates): StatusConfig {
  return changeStatuses(root, (config) => {
    const status = findStatus(config, id);
    if (status.isFixed && updates.category !== undefined && updates.category !== status.category) {
      throw new Error('Cannot change category of fixed status');
    }
    for (const field of ['label', 'color', 'icon', 'category'] as const) {
      // Tests for presence, not for a value: a colour or icon passed as undefined is cleared,
      // while one that is not passed stays.
      if (field in updates) Object.assign(status, { [field]: updates[field] });
    }
    return status;
  });
}

export async function deleteStatus(root: string, id: string): Promise<{ migrated: number }> {
  changeStatuses(root, (config) => {
    const status = findStatus(config, id);
    if (status.isFixed) throw new Error(`Cannot delete fixed status '${id}'`);
    if (status.isDefault) throw new Error(`Cannot delete default status '${id}'. Modify it instead.`);
    config.statuses = config.statuses.filter((other) => other !== status);
  });
  // Runs only once the list is saved; a refused deletion throws above and touches no session.
  return { migrated: await migrateSessionsFromDeletedStatus(root, id) };
}

/** Statuses that the list leaves out keep their order. */
export function reorderStatuses(root: string, orderedIds: readonly string[]): void {
  changeStatuses(root, ({ statuses }) => {
    // One unknown id refuses the whole order, and nothing is saved.
    const unknown = orderedIds.find((id) => !statuses.some((status) => status.id === id));
    if (unknown !== undefined) throw new Error(`Invalid status ID: ${unknown}`);
    // The position becomes the order. An id listed twice ends up with its later position.
    orderedIds.forEach((id, order) => {
      statuses.find((status) => status.id === id)!.order = order;
    });
  });
}

/** The one change that may replace a status file that can't be read. */
export async function resetToDefaults(root: string): Promise<void> {
  const config = getDefaultStatusConfig();
  // Saves without the check in changeStatuses, which would throw for a file that can't be read.
  saveStatusConfig(root, config);
  const known = new Set(config.statuses.map(({ id }) => id));
  // Sessions on a default status stay where they are; only custom ids are gone.
  await moveToFallback(root, (status) => !known.has(status));
}

/** Tells how many sessions were moved; rejects when one could not be written. */
export function migrateSessionsFromDeletedStatus(root: string, statusId: string): Promise<number> {
  return moveToFallback(root, (status) => status === statusId);
}

async function moveToFallback(root: string, isGone: (status: string) => boolean): Promise<number> {
  // A listing shows a status that the workspace no longer has as "todo" already.
  const affected = listSessionHeaders(root).filter((header) => {
    // Takes the stored status, with any newer change that is still waiting to be written, so that
    // a session just set to "done" is not pulled back. An empty string stands for no status, and
    // the next line passes over it.
    const status = getLatestField(root, { ...header, sessionStatus: getStoredStatus(header) ?? '' }, 'sessionStatus');
    return Boolean(status) && isGone(status!);
  });
  const updates = affected.map(({ id }) => updateSessionMetadata(root, id, { sessionStatus: FALLBACK_STATUS_ID }));
  await settleAll(updates, (count) => `The status could not be taken off ${count} of its sessions`);
  return affected.length;
}

function changeStatuses<T>(root: string, change: (config: WorkspaceStatusConfig) => T): T {
  // Called for its throw. loadStatusConfig would answer a broken file with the defaults, and
  // saving those would replace what the user wrote.
  readToChange(root, STATUS_CONFIG_FILE, validateStatusConfig);
  const config = loadStatusConfig(root);
  const result = change(config);
  saveStatusConfig(root, config);
  return result;
}

function findStatus({ statuses }: WorkspaceStatusConfig, id: string): StatusConfig {
  const status = statuses.find((candidate) => candidate.id === id);
  if (!status) throw new Error(`Status '${id}' not found`);
  return status;
}

/**
 * Turns "Needs Review" into "needs-review", then tries "needs-review-2", "needs-review-3" and so
 * on until one is free. A run of other characters becomes a single hyphen, so at most one has to
 * be trimmed at each end.
 */
function findFreeId(label: string, statuses: readonly StatusConfig[]): string {
  const slug =
    toPlainLetters(label)
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'status';
  let id = slug;
  for (let number = 2; statuses.some((status) => status.id === id); number++) id = `${slug}-${number}`;
  return id;
}
