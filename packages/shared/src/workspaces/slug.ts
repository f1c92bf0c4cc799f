import { isDeviceName } from '@velto/core/path-segment';

/** A lower-case name that every file system takes. */
export function generateSlug(name: string): string {
  const latin = name.normalize('NFKD').replace(/\p{Mark}/gu, '');
  const slug = latin
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return isDeviceName(slug) ? `${slug}-1` : slug || 'workspace';
}

/** The last segment of the path, under either kind of separator. */
export function extractWorkspaceSlugFromPath(rootPath: string, fallbackId: string): string {
  return rootPath.split(/[\\/]/).findLast(Boolean) ?? fallbackId;
}
