import { HighlightThemeContext } from '@velto/ui';
import { createContext, useCallback, useContext, useEffect, useMemo, useState, type ReactNode } from 'react';
import { get, KEYS, set } from '../lib/storage.ts';

export type ThemeMode = 'light' | 'dark' | 'system';
export type FontFamily = 'inter' | 'system';

export interface StoredTheme {
  mode: ThemeMode;
  colorTheme: string;
  font?: FontFamily;
  /** The user changed the theme in the window; absent for a record that was only saved at start-up. */
  isUserOverride?: boolean;
}

interface ThemeContextValue {
  mode: ThemeMode;
  setMode: (mode: ThemeMode) => void;
  font: FontFamily;
  setFont: (font: FontFamily) => void;
  resolvedMode: 'light' | 'dark';
  systemPreference: 'light' | 'dark';
  isDark: boolean;
}

const DARK_QUERY = '(prefers-color-scheme: dark)';
const HIGHLIGHT_THEMES = ['github-light', 'github-dark'] as const;

export const getSystemPreference = (): 'light' | 'dark' => (window.matchMedia?.(DARK_QUERY).matches ? 'dark' : 'light');

export function loadStoredTheme(): StoredTheme | null {
  const stored = get<StoredTheme | null>(KEYS.theme, null);
  return stored && ['light', 'dark', 'system'].includes(stored.mode) ? stored : null;
}

export const saveTheme = (theme: StoredTheme): void => set(KEYS.theme, theme);

const ThemeContext = createContext<ThemeContextValue | null>(null);

export function useTheme(): ThemeContextValue {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error('useTheme must be used within ThemeProvider');
  return theme;
}

function useSystemPreference(): 'light' | 'dark' {
  const [preference, setPreference] = useState(getSystemPreference);
  useEffect(() => {
    const query = window.matchMedia(DARK_QUERY);
    const update = () => setPreference(getSystemPreference());
    query.addEventListener('change', update);
    return () => query.removeEventListener('change', update);
  }, []);
  return preference;
}

function markDocument(mode: 'light' | 'dark', font: FontFamily): void {
  const root = document.documentElement;
  root.classList.remove('light', 'dark');
  root.classList.add(mode, 'ready');
  if (font === 'inter') root.dataset.font = 'inter';
  else delete root.dataset.font;
}

const DEFAULT_THEME: StoredTheme = { mode: 'system', colorTheme: 'default', font: 'inter' };

export function ThemeProvider({ children }: { children: ReactNode; activeWorkspaceId?: string | null }) {
  const [stored, setStored] = useState(() => loadStoredTheme() ?? DEFAULT_THEME);
  const systemPreference = useSystemPreference();
  const { mode, font = 'inter' } = stored;
  const resolvedMode = mode === 'system' ? systemPreference : mode;

  // Before the first paint, or a dark window would flash in light.
  useState(() => markDocument(resolvedMode, font));
  useEffect(() => markDocument(resolvedMode, font), [resolvedMode, font]);

  const change = useCallback((changes: Partial<StoredTheme>) => {
    setStored((current) => {
      const next = { ...current, ...changes, isUserOverride: true };
      saveTheme(next);
      return next;
    });
  }, []);
  const value = useMemo(
    () => ({
      mode,
      setMode: (next: ThemeMode) => change({ mode: next }),
      font,
      setFont: (next: FontFamily) => change({ font: next }),
      resolvedMode,
      systemPreference,
      isDark: resolvedMode === 'dark',
    }),
    [mode, font, resolvedMode, systemPreference, change],
  );
  return (
    <ThemeContext value={value}>
      <HighlightThemeContext value={HIGHLIGHT_THEMES}>{children}</HighlightThemeContext>
    </ThemeContext>
  );
}
