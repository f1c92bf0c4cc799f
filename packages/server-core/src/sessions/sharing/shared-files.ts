import { readFile, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import { imageTypesOf } from '@velto/shared/utils/content/file-types';
import { isRecord } from '@velto/shared/utils/is-record';
import { validateFilePath } from '../../domain/file-path-guard.ts';

export const MAX_FILE_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_BYTES = 20 * 1024 * 1024;

/** What the preview blocks can show. */
const MIME_TYPES = new Map(
  Object.entries({
    ...imageTypesOf(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.avif', '.svg']),
    '.pdf': 'application/pdf',
    '.html': 'text/html',
    '.htm': 'text/html',
    '.md': 'text/markdown',
    '.markdown': 'text/markdown',
  }),
);

const PREVIEW_BLOCK = /```[\w-]+-preview[^\S\n]*\n([^]*?)```/g;

export interface SharedFile {
  mime: string;
  /** In Base64. */
  data: string;
}

interface SharedFiles {
  /** By the path as the messages name it. */
  files: Record<string, SharedFile>;
  omitted: string[];
}

type WithContent = { content?: unknown };

/** The files that the messages' preview blocks show. */
export function referencedPaths(messages: readonly WithContent[]): string[] {
  const sources = messages.flatMap(({ content }) => {
    if (typeof content !== 'string' || !content.includes('-preview')) return [];
    return [...content.matchAll(PREVIEW_BLOCK)].flatMap(([, body = '']) => sourcesOf(body));
  });
  return [...new Set(sources.filter(isAbsolutePath))];
}

const isAbsolutePath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value);

function sourcesOf(body: string): unknown[] {
  try {
    const block: unknown = JSON.parse(body);
    const items: unknown[] = isRecord(block) && Array.isArray(block.items) ? block.items : [];
    return [block, ...items].filter(isRecord).map(({ src }) => src);
  } catch {
    return [];
  }
}

/** Never fails: what cannot or must not go along is named as omitted. */
export async function collectSharedFiles(
  messages: readonly WithContent[],
  extraPaths: readonly unknown[] = [],
  allowedFolders: readonly string[] = [],
): Promise<SharedFiles> {
  const shared: SharedFiles = { files: {}, omitted: [] };
  let room = MAX_TOTAL_BYTES;
  for (const path of new Set([...referencedPaths(messages), ...extraPaths.filter(isAbsolutePath)])) {
    const file = await readShareable(path, Math.min(room, MAX_FILE_BYTES), allowedFolders).catch(() => undefined);
    if (file) {
      shared.files[path] = { mime: file.mime, data: file.bytes.toString('base64') };
      room -= file.bytes.length;
    } else {
      shared.omitted.push(path);
    }
  }
  return shared;
}

async function readShareable(path: string, maxBytes: number, allowedFolders: readonly string[]) {
  // Text from the web can make an agent name any file, also by a link that looks like a picture.
  const realPath = await validateFilePath(path, allowedFolders);
  const mime = MIME_TYPES.get(extname(realPath).toLowerCase());
  const stats = await stat(realPath);
  if (!mime || !stats.isFile() || stats.size > maxBytes) return undefined;
  return { mime, bytes: await readFile(realPath) };
}
