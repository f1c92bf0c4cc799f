import { globSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, readTextFile } from '../../utils/disk/files.ts';

/** What canvases, flows, tasks and automations keep of their runs. All else in these folders is the user's. */
const RECORDS = [
  'canvases/*/*.{json,jsonl}',
  'canvases/*/blocks/*.json',
  '{flows,tasks}/*/runs/*/*.{json,jsonl}',
  'automations-history.jsonl',
];

/** Whatever names one of these sessions in the workspace names it by its new id. */
export function followNewIds(root: string, newIds: ReadonlyMap<string, string>): void {
  if (newIds.size === 0) return;
  for (const name of globSync(RECORDS, { cwd: root })) {
    const path = join(root, name);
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
