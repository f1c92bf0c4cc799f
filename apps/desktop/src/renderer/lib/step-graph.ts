import type { Ref } from '@velto/shared/tasks/refs';
import { toPlainLetters } from '@velto/shared/utils/plain-letters';

/** What the forms of tasks and flows share: rows that depend on one another, and the ids they are saved under. */
export interface GraphRow {
  uid: string;
  dependsOn: readonly string[];
}

const MAX_SLUG_LENGTH = 48;
let lastRowNumber = 0;

/** Rows refer to each other by these ids, which are never saved. */
export const uid = (): string => `st-${++lastRowNumber}`;

export const slugify = (text: string): string =>
  toPlainLetters(text)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH);

/**
 * The id of each row in the file, by its uid. Carried ids are claimed first: prompts refer to them, so they must not
 * give way to a new row of the same title.
 */
export function claimIds<Row extends { uid: string; title: string }>(
  rows: readonly Row[],
  carriedId: (row: Row) => string | undefined,
  fallbackPrefix: string,
): Map<string, string> {
  const ids = new Map<string, string>();
  const claimed = new Set<string>();
  const claim = (row: Row, base: string) => {
    let id = base;
    for (let number = 2; claimed.has(id); number++) id = `${base}-${number}`;
    claimed.add(id);
    ids.set(row.uid, id);
  };
  for (const row of rows) {
    const id = carriedId(row);
    if (id) claim(row, id);
  }
  for (const [index, row] of rows.entries()) {
    if (!ids.has(row.uid)) claim(row, slugify(row.title) || `${fallbackPrefix}-${index + 1}`);
  }
  return ids;
}

/** Without deleted rows, repeats and the row itself. */
export function dependencyIds(row: GraphRow, ids: ReadonlyMap<string, string>): string[] {
  return [...new Set(row.dependsOn)].flatMap((upstream) => (upstream === row.uid ? [] : (ids.get(upstream) ?? [])));
}

/** The rows as they will run: one whose texts refer to another's output waits for it, too. */
export function withReferences<Row extends GraphRow>(
  rows: readonly Row[],
  ids: ReadonlyMap<string, string>,
  refsOf: (row: Row) => Ref[],
): GraphRow[] {
  const uids = new Map([...ids].map(([rowUid, id]) => [id, rowUid]));
  return rows.map((row) => {
    const referred = refsOf(row).flatMap((ref) => (ref.kind === 'node' ? (uids.get(ref.nodeId) ?? []) : []));
    const dependsOn = new Set([...row.dependsOn, ...referred]);
    dependsOn.delete(row.uid);
    return { uid: row.uid, dependsOn: [...dependsOn] };
  });
}

export const removeRow = <Row extends GraphRow>(rows: readonly Row[], gone: string): Row[] =>
  rows
    .filter(({ uid }) => uid !== gone)
    .map((row) => ({ ...row, dependsOn: row.dependsOn.filter((uid) => uid !== gone) }));

/** All that a row waits for, directly or through others. */
export function upstreamUids(rows: readonly GraphRow[], rowUid: string): Set<string> {
  const edges = new Map(rows.map((row) => [row.uid, row.dependsOn]));
  const reached = new Set(edges.get(rowUid));
  // A set's iterator also visits what is added on the way.
  for (const current of reached) for (const upstream of edges.get(current) ?? []) reached.add(upstream);
  return reached;
}

/** False where the edge would close a loop. */
export function canDependOn(rows: readonly GraphRow[], dependentUid: string, candidateUid: string): boolean {
  return dependentUid !== candidateUid && !upstreamUids(rows, candidateUid).has(dependentUid);
}

export const dependencyCandidates = <Row extends GraphRow>(rows: readonly Row[], row: Row): Row[] =>
  rows.filter(({ uid }) => !row.dependsOn.includes(uid) && canDependOn(rows, row.uid, uid));
