import { existsSync, readdirSync, rmSync } from 'node:fs';
import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { isIconUrl } from '@velto/shared/icons/constants';
import { fetchIcon, type FetchedIcon } from '@velto/shared/icons/download';
import { GLOBAL_AGENT_SKILLS_DIR } from '@velto/shared/skills/storage';
import { imageTypesOf } from '@velto/shared/utils/content/file-types';
import { atomicWriteFileSync } from '@velto/shared/utils/disk/files';
import { makeFolder } from '@velto/shared/utils/disk/make-folder';
import { hideOwnSettings } from '@velto/shared/workspaces/git-ignore';
import { OWN_FOLDER } from '@velto/shared/workspaces/places';
import type { ImageProcessor } from '../../platform/types.ts';

const MAX_EDGE = 256;

const MIME_TYPES = imageTypesOf(['.svg', '.png', '.jpg', '.jpeg', '.webp', '.ico', '.gif']);
const READABLE = Object.keys(MIME_TYPES);
const WRITABLE = READABLE.filter((extension) => extension !== '.ico');

interface ImagePlace {
  path: string;
  extension: string;
}

function rootOf(workspaceId: string): string {
  const root = getWorkspaceByNameOrId(workspaceId)?.rootPath;
  if (!root) throw new Error('Workspace not found');
  return root;
}

async function locate(root: string, relativePath: string, allowed: string[]): Promise<ImagePlace> {
  if (relativePath.includes('..')) throw new Error('Invalid path: directory traversal not allowed');
  const extension = relativePath.slice(relativePath.lastIndexOf('.')).toLowerCase();
  if (!allowed.includes(extension)) {
    throw new Error(`Invalid file type: ${extension}. Allowed: ${allowed.join(', ')}`);
  }
  const path = join(root, relativePath);
  if (!(await isInside(path, root))) throw new Error('Invalid path: outside workspace directory');
  return { path, extension };
}

/** By the real places of both: a link in the workspace may lead anywhere. */
async function isInside(path: string, root: string): Promise<boolean> {
  const realRoot = await realpath(root).catch(() => root);
  const realPath = await realpath(path).catch(async () => {
    const folder = await realpath(dirname(path)).catch(() => dirname(path));
    return join(folder, basename(path));
  });
  return realPath.startsWith(realRoot + sep) || realPath.startsWith(root + sep);
}

/**
 * The text of an SVG, a small data URL of any other picture, or null for a missing file. Web addresses are read here,
 * too: a window that loaded them would draw whatever their server sends.
 */
export async function readWorkspaceImage(
  processor: ImageProcessor,
  workspaceId: string,
  place: string,
): Promise<string | null> {
  const icon = isIconUrl(place) ? await fetchIcon(place) : await readIconFile(workspaceId, place);
  if (!icon) return null;
  const { extension, bytes } = icon;
  if (extension === '.svg') return bytes.toString('utf8');
  const small = await shrink(processor, bytes);
  return `data:${small === bytes ? MIME_TYPES[extension] : 'image/png'};base64,${small.toString('base64')}`;
}

async function readIconFile(workspaceId: string, relativePath: string): Promise<FetchedIcon | undefined> {
  const workspace = rootOf(workspaceId);
  const roots = [join(workspace, OWN_FOLDER), workspace];
  // A workspace also lists the skills that its user has everywhere.
  if (relativePath.startsWith('skills/')) roots.push(dirname(GLOBAL_AGENT_SKILLS_DIR));
  for (const root of roots) {
    const { path, extension } = await locate(root, relativePath, READABLE);
    if (existsSync(path)) return { extension, bytes: await readFile(path) };
  }
  return undefined;
}

export async function writeWorkspaceImage(
  processor: ImageProcessor,
  workspaceId: string,
  relativePath: string,
  base64: string,
  mimeType: string,
): Promise<void> {
  const workspace = rootOf(workspaceId);
  // The folder may have pictures called "icon" for purposes of its own.
  const isIcon = /^(?:\.\/)?icon\.\w+$/.test(relativePath);
  const root = isIcon ? join(workspace, OWN_FOLDER) : workspace;
  const { path, extension } = await locate(root, relativePath, WRITABLE);
  const bytes = Buffer.from(base64, 'base64');
  const isSvg = mimeType === 'image/svg+xml' || extension === '.svg';
  const picture = isSvg ? bytes : await shrink(processor, bytes);
  if (isIcon) hideOwnSettings(workspace);
  makeFolder(dirname(path));
  atomicWriteFileSync(path, picture);
  // Only now: a picture that could not be read must not cost the old icon.
  if (isIcon) removeOtherIcons(root, basename(path));
}

async function shrink(processor: ImageProcessor, bytes: Buffer): Promise<Buffer> {
  const size = await processor.getMetadata(bytes);
  if (size && Math.max(size.width, size.height) <= MAX_EDGE) return bytes;
  return processor.process(bytes, { resize: { width: MAX_EDGE, height: MAX_EDGE } });
}

function removeOtherIcons(root: string, keep: string): void {
  for (const name of readdirSync(root)) {
    if (!name.startsWith('icon.') || name === keep) continue;
    try {
      rmSync(join(root, name), { force: true });
    } catch {
      // The new icon is in place; an old one that stays is no reason to call that a failure.
    }
  }
}
