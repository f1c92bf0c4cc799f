import { isDeepStrictEqual } from 'node:util';
import { isRecord } from './is-record.ts';

type Fields = Record<string, unknown>;

/** Two sides have made different things under one name, or each has put a thing into the other's. */
export class MergeConflict extends Error {}

/** Undefined for what is told from others only by its content. */
export function identityOf(member: unknown): string | undefined {
  const id = isRecord(member) ? (member.id ?? member.slug) : undefined;
  return typeof id === 'string' ? id : undefined;
}

interface Found {
  record: unknown;
  /** What holds it, and in which field. */
  list: string;
}

/** By identity, each record that stands in a list; null for an identity that several have. */
type Records = Map<string, Found | null>;

function findRecords(value: unknown, list = '', found: Records = new Map()): Records {
  if (Array.isArray(value)) {
    for (const record of value) {
      const id = identityOf(record);
      if (id !== undefined) found.set(id, found.has(id) ? null : { record, list });
      findRecords(record, id ?? list, found);
    }
  } else if (isRecord(value)) {
    for (const [name, inner] of Object.entries(value)) findRecords(inner, `${list}/${name}`, found);
  }
  return found;
}

function byKey(list: unknown): Map<string, unknown> {
  const members = new Map<string, unknown>();
  for (const member of Array.isArray(list) ? list : []) {
    const key = identityOf(member) ?? `${JSON.stringify(member)}`;
    let free = key;
    for (let number = 2; members.has(free); number++) free = `${key} ${number}`;
    members.set(free, member);
  }
  return members;
}

/** Puts those that both lists have into the order of the first. */
function inOrderOf(order: string[], list: string[]): string[] {
  const [known, wanted] = [new Set(order), new Set(list)];
  const ordered = order.filter((key) => wanted.has(key)).values();
  return list.map((key) => (known.has(key) ? ordered.next().value! : key));
}

class Merge {
  readonly #base: Records;
  readonly #ours: Records;
  readonly #theirs: Records;
  readonly #hasMoves: boolean;

  constructor(base: unknown, ours: unknown, theirs: unknown) {
    this.#base = findRecords(base);
    this.#ours = findRecords(ours);
    this.#theirs = findRecords(theirs);
    const isMoved = (side: Records) =>
      side.entries().some(([id, found]) => found && (this.#base.get(id) ?? found).list !== found.list);
    this.#hasMoves = isMoved(this.#ours) || isMoved(this.#theirs);
  }

  value(base: unknown, ours: unknown, theirs: unknown): unknown {
    // What nobody has changed here may have been moved or removed elsewhere.
    if (!this.#hasMoves || ![base, ours, theirs].some((value) => typeof value === 'object')) {
      if (isDeepStrictEqual(ours, base) || isDeepStrictEqual(ours, theirs)) return theirs;
      if (isDeepStrictEqual(theirs, base)) return ours;
    }
    if (isRecord(ours) && isRecord(theirs)) return this.#fields(isRecord(base) ? base : {}, ours, theirs);
    if (![ours, theirs].every((value) => value === undefined || Array.isArray(value)))
      return isDeepStrictEqual(ours, base) ? theirs : ours;
    const list = this.#list(byKey(base), byKey(ours), byKey(theirs));
    return list.length > 0 || (ours && theirs) ? list : undefined;
  }

  #fields(base: Fields, ours: Fields, theirs: Fields): Fields {
    const names = Object.keys({ ...theirs, ...ours });
    const fields = names.map((name) => [name, this.value(base[name], ours[name], theirs[name])] as const);
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
  }

  #list(base: Map<string, unknown>, ours: Map<string, unknown>, theirs: Map<string, unknown>): unknown[] {
    const merged = new Map<string, unknown>();
    for (const [key, member] of theirs) {
      if (ours.has(key)) merged.set(key, this.#member(key, base.get(key), ours.get(key), member));
      else if (!base.has(key) && this.#isStillThere(key, this.#theirs, this.#ours))
        merged.set(key, this.#member(key, undefined, undefined, member));
    }
    const order = [...merged.keys()];
    let next: string | undefined;
    for (const [key, member] of [...ours].toReversed()) {
      if (!merged.has(key)) {
        if (base.has(key) || !this.#isStillThere(key, this.#ours, this.#theirs)) continue;
        merged.set(key, this.#member(key, undefined, member, undefined));
        order.splice(next === undefined ? order.length : order.indexOf(next), 0, key);
      }
      next = key;
    }
    const [before, after] = [[...base.keys()], [...ours.keys()]];
    const isReordered = !isDeepStrictEqual(inOrderOf(before, after), after);
    return (isReordered ? inOrderOf(after, order) : order).map((key) => merged.get(key));
  }

  /** Of what one side has moved into a list: the other may have removed it. If both have moved it, ours holds. */
  #isStillThere(key: string, movers: Records, others: Records): boolean {
    const before = this.#base.get(key);
    const there = others.get(key);
    if (!before || !movers.get(key) || there === null) return true;
    return there !== undefined && (movers === this.#ours || there.list === before.list);
  }

  /** A side that has the record in another list still has its say about what is in it. */
  #member(key: string, base: unknown, ours: unknown, theirs: unknown): unknown {
    const before = base ?? this.#base.get(key)?.record;
    if (before !== undefined)
      return this.value(before, ours ?? this.#ours.get(key)?.record, theirs ?? this.#theirs.get(key)?.record);
    if (ours !== undefined && theirs !== undefined && !isDeepStrictEqual(ours, theirs))
      throw new MergeConflict(`Two things are called ${key}`);
    return ours ?? theirs;
  }
}

/**
 * Lays what has made `ours` of `base` over what others have made of it meanwhile, as if it had been done after them.
 * Records in lists are known by their id or slug, wherever they stand.
 */
export function mergeJson(base: unknown, ours: unknown, theirs: unknown): unknown {
  const merged = new Merge(base, ours, theirs).value(base, ours, theirs);
  const [all, kept] = [findRecords(ours), findRecords(merged)];
  for (const id of findRecords(theirs).keys()) {
    if (all.has(id) && !kept.has(id)) throw new MergeConflict(`${id} would be lost`);
  }
  return merged;
}

/**
 * For a setting that windows send as a whole list: what others have changed since this window read `basedOn` stays.
 * Older windows don't tell that, and theirs replaces what is stored.
 */
export function mergeList<Member>(basedOn: unknown, ours: Member[], theirs: unknown): Member[] {
  return Array.isArray(basedOn) && Array.isArray(theirs) ? (mergeJson(basedOn, ours, theirs) as Member[]) : ours;
}
