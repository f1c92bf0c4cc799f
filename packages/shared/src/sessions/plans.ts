/*
 * Counts the Markdown files in a session's plans folder and creates that folder on demand.
 */
import { mkdirSync, readdirSync } from 'node:fs';
import { getSessionPlansPath } from './paths.ts';

/** How many plan files a session has. */
export function countPlanFiles(root: string, sessionId: string): number {
  try {
    return readdirSync(getSessionPlansPath(root, sessionId)).filter((name) => name.endsWith('.md')).length;
  } catch {
    // A folder that is missing or can't be read counts as empty.
    return 0;
  }
}

export function ensurePlansDir(root: string, sessionId: string): string {
  const folder = getSessionPlansPath(root, sessionId);
  mkdirSync(folder, { recursive: true });
  return folder;
}
