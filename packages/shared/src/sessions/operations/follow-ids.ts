import { globSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, readTextFile } from '../../utils/disk/files.ts';
import { placeOf } from '../../workspaces/places.ts';
import { getRecordsPath, listRecords } from '../../workspaces/records.ts';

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
export function followNewIds(root: string, newIds: ReadonlyMap<string, string>): void {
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
