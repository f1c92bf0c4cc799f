import { resolveInFolder } from '@velto/ui';
import { desktopApi } from '../desktop-api.ts';

const FOLDER_AND_NAME = /^((?:[A-Za-z]:)?(?:[\\/].*)?)[\\/]([^\\/]+)$/;

/** The file that a link in a chat means. `closest` names it when it lies further down than the agent wrote. */
export async function resolveFileLink(link: string, folder?: string): Promise<{ path: string; closest?: string }> {
  const path = folder ? resolveInFolder(link.replace(/^\.\//, ''), folder) : link;
  const [, parent, name] = FOLDER_AND_NAME.exec(path) ?? [];
  if (!parent || !name) return { path };
  // The search goes through all that lies below, which takes seconds in a home folder.
  const isThere = await desktopApi()
    .statFile(path)
    .catch(() => null);
  if (isThere) return { path };
  const found = await desktopApi()
    .searchFiles(parent, name)
    .catch(() => []);
  const [namesake, ...others] = found.filter((entry) => entry.type === 'file' && entry.name === name);
  if (!namesake || others.length > 0 || namesake.relativePath === name) return { path };
  return { path: namesake.path, closest: namesake.relativePath };
}
