/*
 * Joins two JSON values so that the first one wins and its lists gain what only the second holds.
 * The keys from all lists of the first value are gathered before the walk begins, and that one set
 * decides at each depth which members are new. `keepMembers` prunes the second value's lists by
 * it.
 */
import { isRecord } from './is-record.ts';
import { identityOf } from './merge-json.ts';

type Parent = Record<string, unknown> & { children: unknown[] };
type Choose = (member: unknown, key: string) => boolean;

/**
 * A member without an identity is known by its whole JSON, so two that differ only in the order of
 * their fields count as two.
 */
const keyOf = (member: unknown): string => identityOf(member) ?? JSON.stringify(member);
const hasChildren = (member: unknown): member is Parent => isRecord(member) && Array.isArray(member.children);

/** All that stands in lists, at any depth. */
function* membersIn(value: unknown): Generator<unknown> {
  if (typeof value !== 'object' || value === null) return;
  if (Array.isArray(value)) yield* value;
  for (const inner of Object.values(value)) yield* membersIn(inner);
}

export const keysIn = (value: unknown): Set<string> => new Set([...membersIn(value)].map(keyOf));
export const textsIn = (value: unknown): string[] => [...membersIn(value)].map((member) => JSON.stringify(member));

/** Leaves out members of its lists, also of trees. What a member holds besides stays as it is. */
export function keepMembers(value: unknown, isKept: Choose): unknown {
  if (Array.isArray(value)) {
    // A member left out takes its children along, even those that `isKept` would keep.
    const members: unknown[] = value.filter((member) => isKept(member, keyOf(member)));
    return members.map((member) =>
      hasChildren(member) ? { ...member, children: keepMembers(member.children, isKept) } : member,
    );
  }
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, keepMembers(inner, isKept)]));
}

/** What `first` says, and the members of lists that only `more` has. */
export function joinJson(first: unknown, more: unknown): unknown {
  // Taken from every depth, so a member that `first` holds in another list or branch is not added
  // a second time.
  const known = keysIn(first);
  return join(first, more, (_member, key) => !known.has(key));
}

function join(first: unknown, more: unknown, isNew: Choose): unknown {
  if (Array.isArray(first) && Array.isArray(more)) {
    const others = new Map(more.map((member) => [keyOf(member), member as unknown]));
    const joined = first.map((member: unknown) => {
      const other = others.get(keyOf(member));
      if (!isRecord(member) || !hasChildren(other)) return member;
      return { ...member, children: join(member.children ?? [], other.children, isNew) };
    });
    return [...joined, ...(keepMembers(more, isNew) as unknown[])];
  }
  // A null in `first` gives way to `more`, while false, 0 and an empty text stay.
  if (!isRecord(first) || !isRecord(more)) return first ?? more;
  const names = Object.keys({ ...first, ...more });
  return Object.fromEntries(names.map((name) => [name, join(first[name], more[name], isNew)]));
}
