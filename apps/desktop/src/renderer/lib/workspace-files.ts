/*
 * Turns workspace files into what a list or gallery shows: kinds and labels, sizes and dates,
 * search results and groups. Classification rests on the extension alone, which `firstSet` looks
 * up in overlapping sets in an order that each caller picks. The functions that return a labeller,
 * `byExtension` and `byOrigin`, are shaped to be passed to `groupFiles`. Labels and dates follow
 * the language set at the time of the call, so results kept across a change of language have to be
 * made again.
 */
import { nameOfStored } from '@velto/core/attachment';
import { getDateLocale } from '@velto/shared/i18n/date-locale';
import { i18n } from '@velto/shared/i18n/instance';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { toSearched } from '@velto/shared/utils/searched-text';
import { escapeToLine } from '@velto/ui';
import { dateFormat } from './dates.ts';
import { formatDecimal } from './figures.ts';

export type OriginFilter = 'all' | WorkspaceFile['origin'];

export interface FileGroup {
  key: string;
  /** None for the only group of a list that is not grouped. */
  label?: string;
  files: WorkspaceFile[];
}

const setOf = (words: string) => new Set(words.split(' '));

/** The sets overlap: each rule below tests them in its own order. */
const SETS = {
  image: setOf('png jpg jpeg gif webp svg bmp ico avif heic'),
  video: setOf('mp4 mov webm m4v avi mkv gifv'),
  code: setOf('js ts tsx jsx json py rb go rs java c cpp h css html sh yml yaml toml sql'),
  doc: setOf('txt md markdown log csv pdf'),
  audio: setOf('mp3 wav ogg m4a flac'),
  data: setOf('json yml yaml toml xml'),
  sheet: setOf('csv xls xlsx'),
  archive: setOf('zip tar gz tgz rar 7z'),
  pdf: setOf('pdf'),
};

const KIND_KEYS = {
  image: 'files.kindImage',
  video: 'files.kindVideo',
  code: 'files.categoryCode',
  audio: 'files.categoryAudio',
  doc: 'table.document',
};
const SECTION_KEYS = {
  image: 'files.categoryImages',
  code: 'files.categoryCode',
  audio: 'files.categoryAudio',
  doc: 'files.categoryDocuments',
};

/**
 * The part after the last dot, in lower case: 'a.tar.gz' gives 'gz', and '.env' gives 'env'.
 * Without a dot, or with one at the very end, it is empty.
 */
export const extOf = (name: string): string =>
  name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';

/**
 * The first set in `order` that holds the extension wins. 'csv' is in both `doc` and `sheet`:
 * `fileCategory` tests `sheet` first and answers that, while `kindLabel` has no `sheet` in its
 * order and comes to `doc`. Reordering a caller's list can therefore change its answer.
 */
function firstSet<Name extends keyof typeof SETS>(name: string, order: readonly Name[]): Name | undefined {
  const extension = extOf(name);
  return order.find((set) => SETS[set].has(extension));
}

export const mediaKind = (name: string) => firstSet(name, ['image', 'video']);

/** Decides the colour of a file's tile. */
export const fileCategory = (name: string) =>
  firstSet(name, ['image', 'video', 'pdf', 'sheet', 'data', 'code', 'audio', 'archive', 'doc']) ?? 'other';

/**
 * An extension outside the five sets is shown itself, in capitals: 'a.zip' becomes 'ZIP'. A name
 * without an extension gets the general word for a file.
 */
export function kindLabel(name: string): string {
  const kind = firstSet(name, ['image', 'video', 'code', 'audio', 'doc']);
  return kind ? i18n.t(KIND_KEYS[kind]) : extOf(name).toUpperCase() || i18n.t('files.kindFile');
}

/** The five sections of the files list, which are coarser than the kinds. */
export function sectionLabel(name: string): string {
  // 'heic' is in the image set, so it has to be taken out by hand to land among the others here;
  // `mediaKind` and `kindLabel` still count it as an image.
  const section = extOf(name) === 'heic' ? undefined : firstSet(name, ['image', 'code', 'audio', 'doc']);
  return i18n.t(section ? SECTION_KEYS[section] : 'files.categoryOther');
}

/** Remembers a label for each extension; translating anew for thousands of files is slow. */
export function byExtension(labelOf: (name: string) => string): (file: WorkspaceFile) => string {
  // This lives as long as the returned function, so make a new one when the language changes.
  // `labelOf` may depend on nothing but the extension, since the first name seen with it answers
  // for all later ones.
  const labels = new Map<string, string>();
  return ({ name }) => {
    const extension = extOf(name);
    if (!labels.has(extension)) labels.set(extension, labelOf(name));
    return labels.get(extension)!;
  };
}

export const originLabel = (origin: WorkspaceFile['origin']): string =>
  i18n.t(origin === 'upload' ? 'files.originUploaded' : 'files.originGenerated');

/**
 * Both labels are translated once, up front, and keep that language for as long as the function is
 * used.
 */
export function byOrigin(): (file: WorkspaceFile) => string {
  const labels = { upload: originLabel('upload'), generated: originLabel('generated') };
  return ({ origin }) => labels[origin];
}

/**
 * A generated file keeps its whole name, even if it happens to begin like a stored upload.
 */
export const ownName = ({ name, origin }: Pick<WorkspaceFile, 'name' | 'origin'>): string =>
  origin === 'upload' ? nameOfStored(name) : name;

/** A direction mark in a name could disguise its extension. */
export const displayName = (file: Pick<WorkspaceFile, 'name' | 'origin'>): string => escapeToLine(ownName(file));

export function formatSize(bytes?: number): string {
  // The empty text is dropped by `joinFacts`, so an unknown size leaves no stray separator.
  if (bytes === undefined) return '';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${formatDecimal(bytes / 1024 ** 2, 1)} MB`;
}

export function formatDate(mtime?: number): string {
  // 0 counts as no time, as in `groupByMonth`. An invalid date has to be caught here because
  // `Intl` formatting throws a RangeError on it.
  if (!mtime || Number.isNaN(new Date(mtime).getTime())) return '';
  const parts = { year: 'numeric', month: 'short', day: 'numeric' } as const;
  return dateFormat(getDateLocale(i18n.language), parts).format(mtime);
}

export const joinFacts = (...facts: (string | undefined)[]): string => facts.filter(Boolean).join('  ·  ');

export function filterFiles(files: readonly WorkspaceFile[], search: string, origin: OriginFilter): WorkspaceFile[] {
  const text = toSearched(search.trim());
  const matches = (file: WorkspaceFile) =>
    toSearched(ownName(file)).includes(text) || toSearched(file.sessionTitle).includes(text);
  // A search of nothing but spaces is trimmed to nothing and leaves the origin as the sole filter.
  return files.filter((file) => (origin === 'all' || file.origin === origin) && (!text || matches(file)));
}

/** The gallery also finds an upload by the name under which it is stored. */
export function filterMedia(files: readonly WorkspaceFile[], search: string): WorkspaceFile[] {
  const text = toSearched(search.trim());
  return files.filter(({ name, sessionTitle = '' }) => toSearched(`${name} ${sessionTitle}`).includes(text));
}

/** Groups stand in the order of their labels; their files keep the order they came in. */
export function groupFiles(files: WorkspaceFile[], labelOf?: (file: WorkspaceFile) => string): FileGroup[] {
  // The single group holds the caller's own array, not a copy.
  if (!labelOf) return [{ key: 'all', files }];
  // The label doubles as the key, which is unique because it comes from a Map.
  const groups = [...Map.groupBy(files, labelOf)].map(([label, members]) => ({ key: label, label, files: members }));
  return groups.toSorted((a, b) => a.label.localeCompare(b.label));
}

/** The newest month first, files without a time last. */
export function groupByMonth(files: readonly WorkspaceFile[]): FileGroup[] {
  const words = new Intl.DateTimeFormat(getDateLocale(i18n.language), { month: 'long', year: 'numeric' });
  // Local time decides the month, as it does for the label. `getMonth` starts at 0, so the key
  // serves to tell months apart, not to be shown or sorted.
  const monthOf = (date: Date) => `${date.getFullYear()}-${date.getMonth()}`;
  // `Map.groupBy` keeps groups in the order in which their first member appears, so sorting the
  // files also sorts the months. A missing time counts as 0 and sinks to the end.
  const newestFirst = files.toSorted((a, b) => (b.mtime ?? 0) - (a.mtime ?? 0));
  const months = Map.groupBy(newestFirst, ({ mtime }) => (mtime ? monthOf(new Date(mtime)) : 'unknown'));
  return [...months].map(([key, members]) => {
    // A group has at least one member, and any member's time names the same month.
    const label = key === 'unknown' ? i18n.t('media.undated') : words.format(members[0]!.mtime);
    return { key, label, files: members };
  });
}
