import type { ThemeFile } from '@velto/shared/config/themes/theme';

const files = import.meta.glob<ThemeFile>('../../../../resources/themes/*.json', { eager: true, import: 'default' });

/** The shipped presets by id, for when the user's own copy of one can't be had. */
export const BUNDLED_THEMES: ReadonlyMap<string, ThemeFile> = new Map(
  Object.entries(files).map(([path, theme]) => [path.slice(path.lastIndexOf('/') + 1, -'.json'.length), theme]),
);
