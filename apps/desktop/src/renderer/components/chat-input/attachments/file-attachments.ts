import type { AttachmentType, FileAttachment } from '@velto/shared/config/types';
import { drawApart } from '@velto/ui';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { noteChosenFile } from '../../../lib/drafts/chosen-files.ts';
import { toBase64 } from '../../../lib/to-base64.ts';

export const MAX_ATTACHMENT_SIZE = 20 * 1024 * 1024;

const OFFICE = /\.(docx?|xlsx?|pptx?|odt|ods|odp)$/i;
const TEXT =
  /\.(txt|md|csv|tsv|json|ya?ml|toml|xml|html?|css|[cm]?[jt]sx?|py|rb|go|rs|java|c|h|cpp|sh|sql|log|ini|conf)$/i;

function getAttachmentType({ name, type }: Pick<File, 'name' | 'type'>): AttachmentType {
  if (type.startsWith('image/')) return 'image';
  if (type.startsWith('audio/')) return 'audio';
  if (type === 'application/pdf') return 'pdf';
  if (type.includes('officedocument') || OFFICE.test(name)) return 'office';
  return type.startsWith('text/') || TEXT.test(name) ? 'text' : 'unknown';
}

/**
 * A file from this machine keeps its path. A pasted one gets one of its own: web pages name many pictures "image.png",
 * and a draft tells its files apart by their paths.
 */
export async function readFileAsAttachment(file: File, name = file.name): Promise<FileAttachment> {
  const type = getAttachmentType(file);
  const mimeType = file.type || 'application/octet-stream';
  // Also for a text: decoding would change a file that is not plain UTF-8.
  const base64 = await toBase64(file);
  const path = desktopApi().getFilePath(file);
  if (path) noteChosenFile(path);
  return {
    type,
    path: path ?? `${crypto.randomUUID()}/${name}`,
    name,
    mimeType,
    size: file.size,
    base64,
    ...(type === 'text' && { text: await file.text() }),
  };
}

/** The browser hands out a dropped folder like a file that can't be read. */
export async function isFolder(path: string | null): Promise<boolean> {
  try {
    return path !== null && Boolean(await desktopApi().listServerDirectory(path));
  } catch {
    return false;
  }
}

const SVG = 'image/svg+xml';
const THUMBNAIL_EDGE = 200;

/** The server makes them of photos only. A file does well without one, so a failure is not told. */
export async function fetchThumbnail({
  type,
  base64,
  mimeType,
  thumbnailBase64,
}: FileAttachment): Promise<string | null> {
  if (type !== 'image' || !base64 || thumbnailBase64) return null;
  try {
    if (mimeType !== SVG) return await desktopApi().generateThumbnail(base64, mimeType);
    const picture = await drawApart(`data:${SVG};base64,${base64}`, { longestEdge: THUMBNAIL_EDGE, quickMs: 0 });
    return picture?.split(',')[1] ?? null;
  } catch {
    return null;
  }
}

/** What a clipboard calls a picture that has no name. */
const NAMELESS = new Set(['', 'image.png', 'image.jpg', 'blob']);

export function namePastedFiles(files: readonly File[], takenNames: readonly string[]): string[] {
  let last = Math.max(0, ...takenNames.map((name) => Number(/^pasted-image-(\d+)\./.exec(name)?.[1] ?? 0)));
  return files.map(({ name, type }) =>
    NAMELESS.has(name) ? `pasted-image-${++last}.${type.split('/')[1] || 'png'}` : name,
  );
}
