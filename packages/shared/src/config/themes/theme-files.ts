/*
 * Reads, installs and resets the theme files of the configuration folder: the user's own
 * `theme.json` and the presets in `themes`. A read goes through `readTheme`, which drops unusable
 * colours, and then through `resolveThemeBackgroundImage`, which embeds a local image. Only
 * `loadPresetThemes` starts the installation from here; loading or resetting a single preset does
 * not. Themes aren't cached, so an edit on disk shows at the next read. Files that can't be read
 * become null or are left out of the list.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isPathSegment } from '@velto/core/path-segment';
import { isCssColor } from '../../colors/css-color.ts';
import { getExtension, imageTypesOf } from '../../utils/content/file-types.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { keepUnreadableCopy, writeJsonFile } from '../../utils/disk/json-store.ts';
import { CONFIG_DIR, getBundledAssetsDir } from '../../utils/paths.ts';
import { readName } from '../../utils/read-name.ts';
import { PresetThemeSchema } from '../schemas/theme.ts';
import { ALL_COLOR_KEYS, type PresetTheme, type ThemeColors, type ThemeFile, type ThemeOverrides } from './theme.ts';

export const APP_THEME_FILE: string = join(CONFIG_DIR, 'theme.json');
export const APP_THEMES_DIR: string = join(CONFIG_DIR, 'themes');

let presetsInitialized = false;

export function getAppThemePath(): string {
  return APP_THEME_FILE;
}

export function getAppThemesDir(): string {
  return APP_THEMES_DIR;
}

export const getPresetThemesDir = getAppThemesDir;

/** The user's own colours, laid over every theme. */
export function loadAppTheme(): ThemeOverrides | null {
  // The result can differ from the file: bad colours are gone and a local image has become a data
  // URL. Saving it back would store that form.
  const theme = readTheme(APP_THEME_FILE);
  return theme && resolveThemeBackgroundImage(theme, APP_THEME_FILE);
}

export function saveAppTheme(theme: ThemeOverrides): void {
  writeJsonFile(APP_THEME_FILE, theme, isRecord);
}

/**
 * Installs the shipped presets, once per process. A user's version of one stays as long as it is a theme, else a copy
 * of it does.
 */
export function ensurePresetThemes(): void {
  if (presetsInitialized) return;
  // Set before the work starts, so a failed installation isn't tried again in this process.
  presetsInitialized = true;
  // The `try` spans the whole loop, so the first failure also ends the installation of the presets
  // after it.
  try {
    mkdirSync(APP_THEMES_DIR, { recursive: true });
    const shipped = getBundledAssetsDir('themes');
    for (const name of shipped ? listThemeFiles(shipped) : []) {
      const path = join(APP_THEMES_DIR, name);
      // A missing file counts as invalid too, which is how a preset gets installed the first time.
      if (isValidThemeFile(path)) continue;
      // Has to come before the write, which replaces the user's text.
      keepUnreadableCopy(path, () => false);
      atomicWriteFileSync(path, readFileSync(join(shipped!, name), 'utf8'));
    }
  } catch {
    // Windows have the shipped presets themselves.
  }
}

export function loadPresetThemes(): PresetTheme[] {
  ensurePresetThemes();
  try {
    const ids = listThemeFiles(APP_THEMES_DIR).map((name) => name.slice(0, -'.json'.length));
    // A theme that can't be read is null and becomes an empty list here, so it drops out without
    // costing the others.
    return ids.flatMap((id) => loadPresetTheme(id) ?? []).toSorted(compareThemes);
  } catch {
    return [];
  }
}

export function loadPresetTheme(id: string): PresetTheme | null {
  // The id becomes part of a path, so it must not lead out of the themes folder.
  if (!isPathSegment(id)) return null;
  const path = join(APP_THEMES_DIR, `${id}.json`);
  const theme = readTheme(path);
  return theme && { id, path, theme: resolveThemeBackgroundImage(theme, path) };
}

/** Puts the shipped file over the user's version; false when it could not. */
export function resetPresetTheme(id: string): boolean {
  const shipped = getBundledAssetsDir('themes');
  if (!shipped || !isPathSegment(id)) return false;
  try {
    // Read first, so an id without a shipped file fails before anything is changed.
    const text = readFileSync(join(shipped, `${id}.json`), 'utf8');
    mkdirSync(APP_THEMES_DIR, { recursive: true });
    atomicWriteFileSync(join(APP_THEMES_DIR, `${id}.json`), text);
    return true;
  } catch {
    return false;
  }
}

/**
 * Stricter than `readTheme`: one bad colour makes the whole file invalid here, while reading only
 * leaves that colour out. Missing files and broken JSON give false as well.
 */
function isValidThemeFile(path: string): boolean {
  return attempt(() => PresetThemeSchema.safeParse(readJsonFileSync(path)).success, false);
}

const IMAGE_TYPES = imageTypesOf(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg']);

/** Windows may not read files, so an image beside the theme goes into it as a data URL. */
export function resolveThemeBackgroundImage<T extends ThemeOverrides>(theme: T, themePath: string): T {
  const { backgroundImage } = theme;
  // Values with a scheme, such as "https:" or "data:", stay as they are; "bg.jpg" has none and is
  // looked up on disk.
  if (!backgroundImage || /^[a-z][a-z\d+.-]*:/i.test(backgroundImage)) return theme;
  // `join` keeps even "/bg.jpg" below the theme's folder, where `resolve` would start at the root
  // of the drive.
  const path = join(dirname(themePath), backgroundImage);
  if (!existsSync(path)) {
    console.warn(`Theme background image not found: ${path}`);
    return theme;
  }
  try {
    const type = IMAGE_TYPES[getExtension(path)] ?? 'application/octet-stream';
    // A new object, so the theme that was passed in keeps its file name.
    return { ...theme, backgroundImage: `data:${type};base64,${readFileSync(path, 'base64')}` };
  } catch (error) {
    console.warn(`Failed to read theme background image: ${path}`, error);
    return theme;
  }
}

/** A colour that no window could draw is left out. */
function readTheme(path: string): ThemeFile | null {
  try {
    const theme = readJsonFileSync(path);
    if (!isRecord(theme)) return null;
    const { backgroundImage, dark, ...rest } = theme;
    // Keys other than colours, such as `name` or `mode`, pass through unchecked. A `dark` that is
    // no record and a `backgroundImage` that is no string are left out.
    return {
      ...withoutBadColors(rest),
      ...(isRecord(dark) && { dark: withoutBadColors(dark) }),
      ...(typeof backgroundImage === 'string' && { backgroundImage }),
    };
  } catch {
    return null;
  }
}

function withoutBadColors<T extends ThemeColors>(colors: T): T {
  // An absent colour is normal and not bad, but null is.
  const isBad = (value: unknown) => value !== undefined && !(typeof value === 'string' && isCssColor(value));
  const bad = new Set<string>(ALL_COLOR_KEYS.filter((key) => isBad(colors[key])));
  // Only keys from `ALL_COLOR_KEYS` can be in `bad`. With an accent of "#f00", a background of
  // "blak" and a name, only the background goes.
  return Object.fromEntries(Object.entries(colors).filter(([key]) => !bad.has(key))) as T;
}

function listThemeFiles(folder: string): string[] {
  return readdirSync(folder).filter((name) => name.endsWith('.json'));
}

function compareThemes(a: PresetTheme, b: PresetTheme): number {
  // If only `b` is the default, this is 1 - 0 = 1 and `b` goes first. If neither is, the
  // difference is 0 and the names decide.
  return Number(b.id === 'default') - Number(a.id === 'default') || displayName(a).localeCompare(displayName(b));
}

const displayName = ({ id, theme }: PresetTheme): string => readName(theme.name, id);
