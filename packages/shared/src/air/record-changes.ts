/*
 * Works out what turned one list of records with ids into another and replays that on a list that
 * may have moved on since. Comparing goes record by record, then field by field, and for the
 * shared list fields item by item, so that applying touches only what really differed. Positions
 * are kept as neighbours rather than indexes, since indexes would be wrong in a list that somebody
 * else has changed. A mere change of order among the records themselves is not recorded.
 */
import { compact } from '../utils/compact.ts';
import { isSameJson } from '../utils/same.ts';

interface Identified {
  id: string;
}

interface ListChanges {
  added: string[];
  removed: string[];
  /** The whole list as its editor left it; it only says where things go. */
  order: string[];
  isReordered: boolean;
}

interface FieldChanges {
  id: string;
  set: Record<string, unknown>;
  unset: string[];
  lists: Partial<Record<string, ListChanges>>;
}

export interface RecordChanges<T> {
  /** At the end, unless `beforeId` is there. */
  added: { record: T; beforeId?: string }[];
  removed: string[];
  changed: FieldChanges[];
}

/** Two editors can each add to these. */
const LIST_FIELDS = new Set(['blockIds', 'sources', 'files']);

type Fields = Record<string, unknown>;

const asList = (value: unknown): string[] => (Array.isArray(value) ? value : []);

function listChanges(before: string[], after: string[]): ListChanges {
  // Only ids on both sides tell whether the order changed, so adding or removing alone never
  // counts as reordering.
  const keptBefore = before.filter((id) => after.includes(id));
  const keptAfter = after.filter((id) => before.includes(id));
  return {
    added: after.filter((id) => !before.includes(id)),
    removed: before.filter((id) => !after.includes(id)),
    order: after,
    isReordered: !isSameJson(keptBefore, keptAfter),
  };
}

function applyListChanges(current: string[], { added, removed, order, isReordered }: ListChanges): string[] {
  const list = current.filter((id) => !removed.includes(id));
  for (const id of added) {
    if (list.includes(id)) continue;
    // An added id goes before the nearest id that follows it in the editor's order and is present
    // here, or else at the end. With current [a, b, c], b removed, x added and order [a, x, c],
    // the list is [a, c], the next one is c, and the result is [a, x, c].
    const next = order.slice(order.indexOf(id) + 1).find((other) => list.includes(other));
    list.splice(next === undefined ? list.length : list.indexOf(next), 0, id);
  }
  if (!isReordered) return list;
  const ordered = order.filter((id) => list.includes(id));
  // Ids the editor knew swap places among themselves, while those added elsewhere stay put: [a, z,
  // b, c] with order [c, a, b] becomes [c, z, a, b].
  return list.map((id) => (order.includes(id) ? (ordered.shift() ?? id) : id));
}

function fieldChanges(id: string, before: Fields, after: Fields, ignored: readonly string[]): FieldChanges[] {
  const fields = Object.keys({ ...before, ...after }).filter(
    (field) => !ignored.includes(field) && !isSameJson(before[field], after[field]),
  );
  const change: FieldChanges = { id, set: {}, unset: [], lists: {} };
  for (const field of fields) {
    if (LIST_FIELDS.has(field)) change.lists[field] = listChanges(asList(before[field]), asList(after[field]));
    else if (after[field] === undefined) change.unset.push(field);
    else change.set[field] = after[field];
  }
  return fields.length > 0 ? [change] : [];
}

function applyFieldChanges<T extends Identified>(record: T, { set, unset, lists }: FieldChanges): T {
  // The id comes last, so no change can give a record another one.
  const fields: Fields = { ...(record as Fields), ...set, id: record.id };
  for (const field of unset) delete fields[field];
  for (const field of LIST_FIELDS) {
    const changes = lists[field];
    if (!changes) continue;
    const list = applyListChanges(asList(fields[field]), changes);
    fields[field] = list.length > 0 || field === 'blockIds' ? list : undefined;
  }
  return compact(fields) as T;
}

/** Nothing when there are none. */
export function recordChanges<T extends Identified>(
  before: readonly T[] = [],
  after: readonly T[] = [],
  ignored: readonly string[] = [],
): RecordChanges<T> | undefined {
  if (before === after) return undefined;
  const known = new Map(before.map((record) => [record.id, record]));
  const kept = new Set(after.map(({ id }) => id));
  const removed = [...known.keys()].filter((id) => !kept.has(id));
  const changes: RecordChanges<T> = { added: [], removed, changed: [] };
  let beforeId: string | undefined;
  // Walking backwards, `beforeId` is the nearest later record that was already there. From [a, b]
  // to [a, x, y, b], both x and y get b, and adding them in turn before b restores their order.
  for (const record of after.toReversed()) {
    const old = known.get(record.id);
    if (!old) changes.added.unshift(compact({ record, beforeId }));
    else if (old !== record) changes.changed.push(...fieldChanges(old.id, old as Fields, record as Fields, ignored));
    if (old) beforeId = record.id;
  }
  return changes.added.length + removed.length + changes.changed.length > 0 ? changes : undefined;
}

export function applyRecordChanges<T extends Identified>(
  current: T[] | undefined,
  changes: RecordChanges<T> | undefined,
): T[] | undefined {
  if (!changes) return current;
  const removed = new Set(changes.removed);
  const changed = new Map(changes.changed.map((change) => [change.id, change]));
  const records = (current ?? []).flatMap((record) => {
    if (removed.has(record.id)) return [];
    const change = changed.get(record.id);
    return [change ? applyFieldChanges(record, change) : record];
  });
  for (const { record, beforeId } of changes.added) {
    // A record that is already there is left as it is, so applying the same changes twice adds
    // nothing twice.
    if (records.some(({ id }) => id === record.id)) continue;
    const place = records.findIndex(({ id }) => id === beforeId);
    records.splice(place < 0 ? records.length : place, 0, record);
  }
  return records;
}
