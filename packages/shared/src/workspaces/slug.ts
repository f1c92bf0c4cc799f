import { isDeviceName } from '@velto/core/path-segment';
import { toPlainLetters } from '../utils/plain-letters.ts';

/** A lower-case name that every file system takes. */
export function generateSlug(name: string): string {
  const slug = toPlainLetters(name)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return isDeviceName(slug) ? `${slug}-1` : slug || 'workspace';
}

/** The last segment of the path, under either kind of separator. */
export function extractWorkspaceSlugFromPath(rootPath: string, fallbackId: string): string {
  return rootPath.split(/[\\/]/).findLast(Boolean) ?? fallbackId;
}
