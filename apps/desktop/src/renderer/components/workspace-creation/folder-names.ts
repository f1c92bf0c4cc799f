import { generateSlug } from '@velto/shared/workspaces/slug';
import { desktopApi } from '../../lib/desktop-api.ts';

export interface WorkspaceFolder {
  slug: string;
  /** In the default folder of workspaces. */
  path: string;
  exists: boolean;
}

const check = async (slug: string): Promise<WorkspaceFolder> => ({
  slug,
  ...(await desktopApi().checkWorkspaceSlug(slug)),
});

async function firstFree(base: string, preferred: string[]): Promise<WorkspaceFolder> {
  const numbered = Array.from({ length: 19 }, (_, index) => `${base}-${index + 2}`);
  for (const slug of [...preferred, ...numbered]) {
    const folder = await check(slug);
    if (!folder.exists) return folder;
  }
  return check(`${base}-${Date.now()}`);
}

/** Names in other scripts all get the same slug, so its being taken says nothing about the name. */
export function findFolderForName(name: string): Promise<WorkspaceFolder> {
  const slug = generateSlug(name);
  const hasOtherScript = /(?!\p{Script=Latin})\p{Letter}/u.test(name) || slug === generateSlug('');
  return hasOtherScript ? firstFree(slug, [slug]) : check(slug);
}

/** A remote workspace's name is given, so its local folder has to give way. */
export function findFolderForRemote(name: string): Promise<WorkspaceFolder> {
  const slug = generateSlug(name);
  return firstFree(slug, [slug, `${slug}-remote`]);
}
