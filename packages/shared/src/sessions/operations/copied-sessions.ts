import { globSync, renameSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { atomicWriteFileSync, readTextFile } from '../../utils/disk/files.ts';
import { drawSessionId, getSessionPath } from '../paths.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import { placeOf } from '../../workspaces/places.ts';
import { getRecordsPath, listRecords } from '../../workspaces/records.ts';
import type { SessionFields, SessionMetadata } from '../types.ts';
import { listSessions } from './listing.ts';

/** Resumed by both, the backend's conversation would get the turns of both; and the copy must not end a public link. */
const LEFT_TO_ORIGINAL = {
  sdkSessionId: undefined,
  sharedUrl: undefined,
  sharedId: undefined,
  shareMode: undefined,
  sharedMessageIds: undefined,
} satisfies Partial<SessionFields>;

/** Whether two workspaces hold an id each for itself; one folder can be reached by two paths. */
export function isCopiedSession(root: string, originalRoot: string, id: string): boolean {
  if (root === originalRoot) return false;
  const [copy, original] = [root, originalRoot].map((each) =>
    statSync(getSessionPath(each, id), { throwIfNoEntry: false }),
  );
  return copy !== undefined && (copy.ino !== original?.ino || copy.dev !== original.dev);
}

/** Gives sessions that came with a copied workspace ids of their own. Returns the workspace's list as it is then. */
export function renameCopiedSessions(root: string, ids: readonly string[]): SessionMetadata[] {
  const newIds = new Map<string, string>();
  for (const id of ids) {
    const newId = drawSessionId();
    try {
      renameSync(getSessionPath(root, id), getSessionPath(root, newId));
      newIds.set(id, newId);
    } catch (error) {
      console.error(`[sessions] The copied session ${id} in ${root} could not get an id of its own:`, error);
    }
  }
  followNewIds(root, newIds);
  const renamed = new Set(newIds.values());
  return listSessions(root).map((session) => {
    if (!renamed.has(session.id)) return session;
    // In the original's folder its agent would write among the original's files.
    const moved = (path?: string) =>
      newIds.get(basename(path ?? '')) === session.id ? getSessionPath(root, session.id) : path;
    const changes = {
      ...LEFT_TO_ORIGINAL,
      sdkCwd: moved(session.sdkCwd),
      workingDirectory: moved(session.workingDirectory),
      parentSessionId: newIds.get(session.parentSessionId ?? '') ?? session.parentSessionId,
      branchSeedFromMessageId: session.sdkSessionId && '',
    };
    sessionPersistenceQueue.enqueueChanges(root, session.id, changes);
    return { ...session, ...changes };
  });
}

/** What a canvas, a flow or a task keeps of its runs. All else in its folder is the user's. */
const OF_RUNS = {
  canvas: '{*,blocks/*}.{json,jsonl}',
  flow: 'runs/*/*.{json,jsonl}',
  task: 'runs/*/*.{json,jsonl}',
} as const;

const KINDS = Object.keys(OF_RUNS) as (keyof typeof OF_RUNS)[];

function filesOfRuns(root: string): string[] {
  const folders = KINDS.flatMap((kind) =>
    listRecords(root, kind).map((name) => ({ kind, folder: join(getRecordsPath(root, kind), name) })),
  );
  return folders.flatMap(({ kind, folder }) =>
    globSync(OF_RUNS[kind], { cwd: folder }).map((name) => join(folder, name)),
  );
}

/** Whatever names one of these sessions in the workspace names it by its new id. */
function followNewIds(root: string, newIds: ReadonlyMap<string, string>): void {
  if (newIds.size === 0) return;
  for (const path of [...filesOfRuns(root), placeOf(root, 'automations-history.jsonl')]) {
    try {
      const text = readTextFile(path) ?? '';
      const followed = text.replaceAll(/"([\w-]+)"/g, (quoted, id: string) =>
        newIds.has(id) ? `"${newIds.get(id)}"` : quoted,
      );
      if (followed !== text) atomicWriteFileSync(path, followed);
    } catch (error) {
      // Its sessions count as left behind with the original.
      console.error(`[sessions] ${path} still names copied sessions by their old ids:`, error);
    }
  }
}
