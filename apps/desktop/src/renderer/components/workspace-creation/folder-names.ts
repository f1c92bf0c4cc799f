import { generateSlug } from '@velto/shared/workspaces/slug';
import { desktopApi } from '../../lib/desktop-api.ts';

interface WorkspaceFolder {
  slug: string;
  /** In the default folder of workspaces. */
  path: string;
  exists: boolean;
}

const check = async (slug: string, otherFolder?: string): Promise<WorkspaceFolder> => ({
  slug,
  ...(await desktopApi().checkWorkspaceSlug(slug, otherFolder)),
});

async function firstFree(base: string, preferred: string[], otherFolder?: string): Promise<WorkspaceFolder> {
  const numbered = Array.from({ length: 19 }, (_, index) => `${base}-${index + 2}`);
  for (const slug of [...preferred, ...numbered]) {
    const folder = await check(slug, otherFolder);
    if (!folder.exists) return folder;
  }
  return check(`${base}-${Date.now()}`);
}

/**
 * Names in other scripts all get the same slug, so its being taken says nothing about the name. `otherFolder` is where
 * the workspace is to stand, if not in the default folder: the one that is there already would be opened in its place.
 */
export function findFolderForName(name: string, otherFolder?: string): Promise<WorkspaceFolder> {
  const slug = generateSlug(name);
  const hasOtherScript = /(?!\p{Script=Latin})\p{Letter}/u.test(name) || slug === generateSlug('');
  return hasOtherScript ? firstFree(slug, [slug], otherFolder) : check(slug);
}

/** A remote workspace's name is given, so its local folder has to give way. */
export function findFolderForRemote(name: string): Promise<WorkspaceFolder> {
  const slug = generateSlug(name);
  return firstFree(slug, [slug, `${slug}-remote`]);
}
