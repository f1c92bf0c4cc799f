import { get, getKeyString, KEYS, set } from '../storage.ts';

export type ThemeMode = 'light' | 'dark' | 'system';
export type FontFamily = 'inter' | 'system';

export interface StoredTheme {
  mode: ThemeMode;
  colorTheme: string;
  font?: FontFamily;
  /** The user changed the theme in a window; absent for a record that was only saved at start-up. */
  isUserOverride?: boolean;
}

export function loadStoredTheme(): StoredTheme | null {
  const stored = get<StoredTheme | null>(KEYS.theme, null);
  if (!stored || !['light', 'dark', 'system'].includes(stored.mode)) return null;
  return typeof stored.colorTheme === 'string' ? stored : { ...stored, colorTheme: 'default' };
}

export const saveTheme = (theme: StoredTheme): void => set(KEYS.theme, theme);

/** Tells what another window stored. */
export function onStoredThemeChange(listener: (theme: StoredTheme) => void): () => void {
  const hear = ({ key }: StorageEvent) => {
    const theme = key === getKeyString(KEYS.theme) ? loadStoredTheme() : null;
    if (theme) listener(theme);
  };
  window.addEventListener('storage', hear);
  return () => window.removeEventListener('storage', hear);
}
