import { extractLabelId, type LabelConfig } from '@velto/shared/labels/tree';
import { atom, useAtomValue } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { labelsAtom } from '../../../atoms/entities/workspace-entities.ts';

/** By "state:<id>" and "label:<id>". */
type SessionCounts = ReadonlyMap<string, number>;

/** In one walk: it is done anew with each change of a chat, and each task has a label. */
function ancestorsIn(labels: readonly LabelConfig[], above: string[] = []): [id: string, above: string[]][] {
  return labels.flatMap(({ id, children = [] }) => [[id, above], ...ancestorsIn(children, [...above, id])]);
}

/** As many as the list would show: a chat counts once for a label, however many of its children it carries. */
export function countSessions(sessions: Iterable<SessionMeta>, labels: readonly LabelConfig[]): SessionCounts {
  const ancestors = new Map(ancestorsIn(labels));
  const counts = new Map<string, number>();
  const add = (key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  for (const session of sessions) {
    if (session.hidden || session.isArchived) continue;
    add(`state:${session.sessionStatus || 'todo'}`);
    if (!session.labels?.length) continue;
    const carried = session.labels.map(extractLabelId).flatMap((id) => [id, ...(ancestors.get(id) ?? [])]);
    for (const id of new Set(carried)) add(`label:${id}`);
  }
  return counts;
}

const areEqual = (a: SessionCounts, b: SessionCounts) =>
  a.size === b.size && [...a].every(([key, count]) => b.get(key) === count);

/** Most changes of a session change no count, and then redraw nothing. */
const countsAtom = selectAtom(
  atom((get) => countSessions(get(sessionMetaMapAtom).values(), get(labelsAtom))),
  (counts) => counts,
  areEqual,
);

export const useSessionCounts = (): SessionCounts => useAtomValue(countsAtom);
