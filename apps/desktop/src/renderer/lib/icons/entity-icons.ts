import { isEmoji, isIconUrl, type ResolvedEntityIcon } from '@velto/shared/icons/constants';
import { desktopApi } from '../desktop-api.ts';
import { isSvg, readIcon } from './read-icon.ts';
import { sanitizeSvgForInline, svgToThemedDataUrl } from './svg.ts';

export interface EntityIconRequest {
  workspaceId: string;
  entityType: 'source' | 'skill' | 'status' | 'colleague';
  identifier: string;
  /** The entity's setting: an emoji, a web address or nothing. It goes before any file. */
  iconValue?: string;
  /** A known file; when it is given, no other is tried. */
  iconPath?: string;
  /** A folder of the workspace that is searched when there is no setting. */
  iconDir?: string;
  iconFileName?: string;
}

/** An SVG is kept plain and coloured when it is drawn, so that it follows the theme. */
interface IconFile {
  /** Or its web address. */
  path: string;
  /** The text of an SVG, else a data URL. */
  content: string;
  rawSvg?: string;
}

export const FALLBACK_ICON: ResolvedEntityIcon = { kind: 'fallback', colorable: false };

const ICON_FILE_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg'];
const ICON_PATH_PATTERN = /(?:^|.*\/)((?:skills|sources|statuses|colleagues)\/[^/]+\/[^/]+)$/;

/** By "<kind>:<workspace id>:<identifier>". A file that is missing is looked for again next time. */
const iconCache = new Map<string, IconFile>();
const reading = new Map<string, Promise<IconFile | undefined>>();
/** For logos that take a request to find; null says that there is none. */
export const logoUrlCache = new Map<string, string | null>();

const listeners = new Set<() => void>();
let changeCount = 0;

export const getIconChangeCount = (): number => changeCount;

export function onIconsChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

const keyOf = ({ entityType, workspaceId, identifier }: EntityIconRequest): string =>
  `${entityType}:${workspaceId}:${identifier}`;

export function iconOfSetting(value: unknown): ResolvedEntityIcon | undefined {
  return typeof value === 'string' && isEmoji(value) ? { kind: 'emoji', value, colorable: false } : undefined;
}

/** The rows of a list all draw the same few files. */
const lastDrawn = new WeakMap<IconFile, { color: string; icon: ResolvedEntityIcon }>();

export function iconOfFile(file: IconFile, color?: string): ResolvedEntityIcon {
  const known = lastDrawn.get(file);
  if (known && known.color === color) return known.icon;
  const { content, rawSvg } = file;
  const value = isSvg(content) ? svgToThemedDataUrl(content, color) : content;
  const icon: ResolvedEntityIcon = { kind: 'file', value, colorable: rawSvg !== undefined, ...(rawSvg && { rawSvg }) };
  if (color) lastDrawn.set(file, { color, icon });
  return icon;
}

/** The files that could be the icon, the best first. */
function candidatesOf({ iconValue, iconPath, iconDir, iconFileName = 'icon' }: EntityIconRequest): string[] {
  if (iconOfSetting(iconValue)) return [];
  if (iconValue && isIconUrl(iconValue)) return [iconValue];
  if (iconPath) return [ICON_PATH_PATTERN.exec(iconPath.replaceAll('\\', '/'))?.[1] ?? iconPath];
  return iconDir && !iconValue ? ICON_FILE_EXTENSIONS.map((extension) => `${iconDir}/${iconFileName}${extension}`) : [];
}

async function readIconFile(workspaceId: string, path: string): Promise<IconFile | undefined> {
  try {
    const content = await readIcon(workspaceId, path);
    if (!content) return undefined;
    const isColorable = isSvg(content) && content.includes('currentColor');
    return { path, content, rawSvg: isColorable ? await sanitizeSvgForInline(content) : undefined };
  } catch {
    // The entity is drawn with its glyph then.
    return undefined;
  }
}

export function getCachedIconFile(request: EntityIconRequest): IconFile | undefined {
  const file = iconCache.get(keyOf(request));
  return file && candidatesOf(request).includes(file.path) ? file : undefined;
}

/** All who ask for the same icon at the same time share its reads. */
export async function loadIconFile(request: EntityIconRequest): Promise<IconFile | undefined> {
  const paths = candidatesOf(request);
  const job = [keyOf(request), ...paths].join('\n');
  const known = getCachedIconFile(request) ?? reading.get(job);
  if (known) return known;
  const reads = Promise.all(paths.map((path) => readIconFile(request.workspaceId, path)));
  const best = reads.then((files) => files.find(Boolean));
  reading.set(job, best);
  const file = await best;
  // A clear in between means that this may be the old picture.
  if (reading.get(job) !== best) return file;
  reading.delete(job);
  if (file) iconCache.set(keyOf(request), file);
  return file;
}

/** What is known without a read. */
export function peekEntityIcon(request: EntityIconRequest, color?: string): ResolvedEntityIcon {
  const file = getCachedIconFile(request);
  return iconOfSetting(request.iconValue) ?? (file ? iconOfFile(file, color) : FALLBACK_ICON);
}

function forget(prefix: string): void {
  for (const cache of [iconCache, reading]) {
    for (const key of cache.keys()) if (key.startsWith(prefix)) cache.delete(key);
  }
  changeCount++;
  for (const listener of listeners) listener();
}

export const clearSkillIconCaches = (): void => forget('skill:');
const clearStatusIconCaches = (): void => forget('status:');

export function clearSourceIconCaches(): void {
  logoUrlCache.clear();
  forget('source:');
}

export function clearIconCaches(): void {
  logoUrlCache.clear();
  forget('');
}

/** Reads icons again when the server says that their entities changed, or may have said so unheard. */
export function followIconChanges(): () => void {
  const api = desktopApi();
  const stops = [
    api.onSkillsChanged(clearSkillIconCaches),
    api.onSourcesChanged(clearSourceIconCaches),
    api.onStatusesChanged(clearStatusIconCaches),
    api.onReconnected(clearIconCaches),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
