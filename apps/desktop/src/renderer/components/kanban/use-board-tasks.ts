/*
 * Gathers what the board needs to draw its tiles: session metas, statuses, open permission
 * requests, runs and the nodes of each task's spec. Everything but the specs comes from atoms and
 * hooks; the specs are read through the desktop API whenever the set of slugs changes or the
 * editor closes. assembleTasks then turns it all into tiles, inside a memo so that unrelated
 * renders don't repeat the work.
 */
import { useAtomValue } from 'jotai';
import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { taskRunsAtom } from '../../atoms/board.ts';
import { projectsAtom } from '../../atoms/entities/workspace-entities.ts';
import { pendingPermissionsAtom } from '../../atoms/sessions/session-requests.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import { useModelChoices } from '../../hooks/use-model-choices.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { PROJECT_COLORS } from '../../lib/theme/project-colors.ts';
import { useSessionStatuses } from '../entities/statuses/session-status.tsx';
import { assembleTasks, isTile } from './model/assemble-tasks.ts';
import type { SpecNodeSummary } from './model/subtask-rows.ts';
import type { KanbanTask, TaskLookups } from './types.ts';

/**
 * How many specs are read side by side.
 */
const READS_AT_ONCE = 6;

/** A tile whose spec can't be read shows its children; the editor tells why. */
async function readNodes(workspaceId: string, slug: string): Promise<SpecNodeSummary[]> {
  const answer = await desktopApi()
    .getTask(workspaceId, slug)
    .catch(() => undefined);
  const { nodes = [], defaults } = answer?.spec ?? {};
  // A node with a missing or empty title shows its id, and one without a model takes the spec's
  // default, if there is one.
  return nodes.map(({ id, title, model }) => ({ id, title: title || id, model: model ?? defaults?.model }));
}

/** `slugs` is joined by commas, so that only another set of them reads again; so does closing the editor. */
function useSpecNodes(workspaceId: string, slugs: string, isEditing: boolean) {
  const [nodesBySlug, setNodesBySlug] = useState(new Map<string, SpecNodeSummary[]>());
  useEffect(() => {
    if (isEditing) return;
    // Splitting an empty string gives one empty entry, which the filter drops.
    const waiting = slugs.split(',').filter(Boolean);
    const read = new Map<string, SpecNodeSummary[]>();
    // Keeps an answer for an earlier workspace or set of slugs from replacing a later one.
    let isCurrent = true;
    const work = async () => {
      // The workers share one list, and pop takes a slug off before the await, so none is read
      // twice. With 8 slugs, six are taken at once and the last two by whichever workers finish
      // first.
      for (let slug = waiting.pop(); slug; slug = waiting.pop()) read.set(slug, await readNodes(workspaceId, slug));
    };
    // The map is swapped in whole after the last read, so tiles keep their earlier nodes until
    // then. A failed read can't hold it up, since readNodes catches it.
    void Promise.all(Array.from({ length: READS_AT_ONCE }, work)).then(() => isCurrent && setNodesBySlug(read));
    return () => {
      isCurrent = false;
      // Emptying the list stops each worker after the read it is on.
      waiting.length = 0;
    };
  }, [workspaceId, slugs, isEditing]);
  return nodesBySlug;
}

export function useTaskLookups(): TaskLookups {
  const statuses = useSessionStatuses();
  const projects = useAtomValue(projectsAtom);
  return useMemo(
    () => ({
      statuses,
      statusesById: new Map(statuses.map((status) => [status.id, status])),
      projectsById: new Map(
        projects.map(({ config: { id, name, colorTheme } }) => [
          id,
          { id, name, color: colorTheme ?? PROJECT_COLORS.slate },
        ]),
      ),
    }),
    [statuses, projects],
  );
}

export function useBoardTasks(workspaceId: string, { statuses }: TaskLookups, isEditing: boolean): KanbanTask[] {
  // Deferred, so that a burst of session updates doesn't hold up more urgent rendering.
  const metaMap = useDeferredValue(useAtomValue(sessionMetaMapAtom));
  const asking = useAtomValue(pendingPermissionsAtom);
  const metas = useMemo(() => [...metaMap.values()], [metaMap]);
  const runs = useAtomValue(taskRunsAtom);
  const { modelOf } = useModelChoices();
  // Sorted, because a mere change in the order of sessions would otherwise give another string and
  // read every spec again.
  const slugs = useMemo(
    () =>
      metas
        .filter(isTile)
        .flatMap(({ taskSlug }) => taskSlug ?? [])
        .toSorted()
        .join(),
    [metas],
  );
  const specNodesBySlug = useSpecNodes(workspaceId, slugs, isEditing);
  return useMemo(
    () => assembleTasks(metas, { statuses, specNodesBySlug, runs, waiting: asking, modelOf }),
    [metas, statuses, specNodesBySlug, runs, asking, modelOf],
  );
}
