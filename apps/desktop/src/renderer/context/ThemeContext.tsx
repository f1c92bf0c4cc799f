/*
 * Decides which colour theme, mode and font the window shows, and offers them to the tree through
 * a context. The provider narrows preview, workspace choice and application choice to one theme
 * id, has the preset for it loaded, and works out a look from that preset and the application's
 * own theme file. The look is painted into the document and kept for later, but not before both
 * files have answered. Setters change what is shown at once and report a failed store afterwards,
 * so the window doesn't wait for an answer.
 */
import {
  DEFAULT_CODE_HIGHLIGHT_THEME,
  getCodeHighlightTheme,
  resolveTheme,
  type CodeHighlightThemeConfig,
  type ThemeFile,
  type ThemeOverrides,
} from '@velto/shared/config/themes/theme';
import { HighlightThemeContext } from '@velto/ui';
import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  type ReactNode,
} from 'react';
import { showSettingFailure } from '../hooks/use-setting.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { decideLook, layOver, type ColorMode } from '../lib/theme/document-look.ts';
import { keepLooks, paintDocument } from '../lib/theme/paint-document.ts';
import {
  loadStoredTheme,
  onStoredThemeChange,
  saveTheme,
  type FontFamily,
  type StoredTheme,
  type ThemeMode,
} from '../lib/theme/stored-theme.ts';
import {
  useAppTheme,
  useConfiguredColorTheme,
  usePresetTheme,
  useWorkspaceColorTheme,
  type LoadedPreset,
} from '../lib/theme/use-theme-files.ts';

interface ThemeContextValue extends LoadedPreset {
  mode: ThemeMode;
  setMode: (mode: ThemeMode) => void;
  /** The application's theme, for workspaces that have none of their own. */
  colorTheme: string;
  setColorTheme: (themeId: string) => void;
  font: FontFamily;
  setFont: (font: FontFamily) => void;
  activeWorkspaceId: string | null;
  /** Null: the workspace follows the application. */
  workspaceColorTheme: string | null;
  setWorkspaceColorTheme: (themeId: string | null) => void;
  resolvedMode: ColorMode;
  systemPreference: ColorMode;
  /** A theme that the user only looks at; never stored. */
  previewColorTheme: string | null;
  setPreviewColorTheme: (themeId: string | null) => void;
  /**
   * Names the application's theme while the workspace's choice is still unknown, though no preset
   * is asked for by that id yet.
   */
  effectiveColorTheme: string;
  effectiveColorThemeSource: 'preview' | 'workspace' | 'app';
  /** The preset with the user's own colours over it. */
  resolvedTheme: ThemeOverrides;
  /**
   * Comes from the look and not from `resolvedMode`, since a preset can bring its own mode:
   * dracula is dark even where the system prefers light.
   */
  isDark: boolean;
  isScenic: boolean;
  syntaxTheme: string;
  syntaxThemeConfig: CodeHighlightThemeConfig;
}

const DARK_QUERY = '(prefers-color-scheme: dark)';

/**
 * Where `matchMedia` is missing the optional call ends the whole chain, and the answer is light.
 */
export const getSystemPreference = (): ColorMode => (window.matchMedia?.(DARK_QUERY).matches ? 'dark' : 'light');

/**
 * Null lets `useTheme` tell a missing provider from a real value and fail at once.
 */
const ThemeContext = createContext<ThemeContextValue | null>(null);

export function useTheme(): ThemeContextValue {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error('useTheme must be used within a ThemeProvider');
  return theme;
}

function useSystemPreference(): ColorMode {
  const [preference, setPreference] = useState(getSystemPreference);
  useEffect(() => {
    const query = window.matchMedia(DARK_QUERY);
    // Asks the query afresh, so the first value and later ones follow the same rule.
    const update = () => setPreference(getSystemPreference());
    query.addEventListener('change', update);
    return () => query.removeEventListener('change', update);
  }, []);
  return preference;
}

/** The choices of this machine's user, the same in all windows. */
function useThemePreferences(defaults: StoredTheme) {
  // The defaults count for the first render only; when the props behind them change later,
  // `stored` stays as it is.
  const [stored, show] = useState(() => loadStoredTheme() ?? defaults);
  // Passes `show` and not `change`: what arrives from the store is shown without being written
  // back to it.
  useEffect(() => onStoredThemeChange(show), []);
  const change = useCallback((changes: Partial<StoredTheme>) => {
    // Builds on the current state, so `change` can keep one identity and two calls in a row both
    // count: a new mode followed by a new font keeps the mode.
    show((current) => {
      const next = { ...current, ...changes };
      saveTheme(next);
      return next;
    });
  }, []);
  // Leaves `isUserOverride` as it was, unlike the setters below, because here the configuration
  // speaks and not the user.
  const followConfig = useCallback((colorTheme: string) => change({ colorTheme }), [change]);
  useConfiguredColorTheme(followConfig);
  const setters = useMemo(
    () => ({
      setMode: (mode: ThemeMode) => change({ mode, isUserOverride: true }),
      setFont: (font: FontFamily) => change({ font, isUserOverride: true }),
      setColorTheme: (colorTheme: string) => {
        // Has to be read before `change`, which writes the new id over the old one.
        const before = loadStoredTheme()?.colorTheme ?? 'default';
        change({ colorTheme, isUserOverride: true });
        desktopApi()
          .setColorTheme(colorTheme)
          .catch((failure) => {
            // Puts back the colour theme alone, so a mode or font chosen in the meantime stays.
            change({ colorTheme: before });
            showSettingFailure(failure);
          });
      },
    }),
    [change],
  );
  return { stored, setters };
}

/**
 * The first choice that is set wins. With preview null, workspace "nord" and app "default" the
 * answer is "nord" from the workspace; with workspace null it is "default" from the app; with
 * workspace undefined there is no id yet.
 */
function chooseColorTheme(preview: string | null, workspace: string | null | undefined, app: string) {
  if (preview !== null) return { id: preview, source: 'preview' as const };
  if (workspace) return { id: workspace, source: 'workspace' as const };
  // Until the workspace's choice is known the window keeps the colours that it began with.
  return { id: workspace === undefined ? undefined : app, source: 'app' as const };
}

interface ThemeProviderProps {
  children: ReactNode;
  /** Null while the window doesn't know its workspace yet; absent where there are none. */
  activeWorkspaceId?: string | null;
  defaultMode?: ThemeMode;
  defaultColorTheme?: string;
  defaultFont?: FontFamily;
}

export function ThemeProvider(props: ThemeProviderProps) {
  const { children, activeWorkspaceId, defaultMode = 'system', defaultColorTheme = 'default' } = props;
  const { defaultFont = 'inter' } = props;
  const { stored, setters } = useThemePreferences({
    mode: defaultMode,
    colorTheme: defaultColorTheme,
    font: defaultFont,
  });
  const { mode, colorTheme, font = defaultFont } = stored;
  const systemPreference = useSystemPreference();
  const resolvedMode = mode === 'system' ? systemPreference : mode;
  const [previewColorTheme, setPreviewColorTheme] = useState<string | null>(null);
  const [workspaceColorTheme, changeWorkspaceTheme] = useWorkspaceColorTheme(activeWorkspaceId);
  const setWorkspaceColorTheme = useCallback(
    (themeId: string | null) => void changeWorkspaceTheme(themeId).catch(showSettingFailure),
    [changeWorkspaceTheme],
  );
  const { id: effectiveId, source } = chooseColorTheme(previewColorTheme, workspaceColorTheme, colorTheme);
  const { appTheme, revision } = useAppTheme();
  const loaded = usePresetTheme(effectiveId, revision);

  // Null both before loading and when no preset was found; `isKnown` below tells the two apart.
  const preset: ThemeFile | null = loaded?.presetTheme ?? null;
  // Works out both modes, since `keepLooks` stores the pair, and a change of mode then just picks
  // the other one.
  const looks = useMemo(() => {
    const lookIn = (chosen: ColorMode) =>
      decideLook({ preset, appTheme: appTheme ?? null, resolvedMode: chosen, systemPreference });
    return { light: lookIn('light'), dark: lookIn('dark') };
  }, [preset, appTheme, systemPreference]);
  const look = looks[resolvedMode];
  // Undefined means not answered yet, while a null `appTheme` is an answer: there is none.
  const isKnown = loaded !== undefined && appTheme !== undefined;
  // A layout effect runs before the browser draws, so new content doesn't appear for a frame in
  // the old colours.
  useLayoutEffect(() => {
    if (isKnown) paintDocument(look, font);
  }, [isKnown, look, font]);
  useEffect(() => {
    // A preview is painted but not kept, or the window would later begin with a theme that nobody
    // chose.
    if (isKnown && previewColorTheme === null) keepLooks(looks, activeWorkspaceId ?? null);
  }, [isKnown, looks, previewColorTheme, activeWorkspaceId]);

  // Keeps its identity until one of the inputs changes, which spares the readers of the context a
  // render whenever just the provider's parent renders.
  const value = useMemo<ThemeContextValue>(() => {
    const syntaxThemeConfig = preset?.codeHighlightTheme ?? DEFAULT_CODE_HIGHLIGHT_THEME;
    return {
      ...setters,
      mode,
      colorTheme,
      font,
      activeWorkspaceId: activeWorkspaceId ?? null,
      workspaceColorTheme: workspaceColorTheme ?? null,
      setWorkspaceColorTheme,
      resolvedMode,
      systemPreference,
      previewColorTheme,
      setPreviewColorTheme,
      effectiveColorTheme: effectiveId ?? colorTheme,
      effectiveColorThemeSource: source,
      themeResolvedFrom: loaded?.themeResolvedFrom ?? 'none',
      themeLoadError: loaded?.themeLoadError ?? null,
      presetTheme: preset,
      resolvedTheme: resolveTheme(layOver(preset, appTheme ?? null)),
      isDark: look.mode === 'dark',
      isScenic: look.isScenic,
      syntaxTheme: getCodeHighlightTheme(syntaxThemeConfig, look.mode === 'dark'),
      syntaxThemeConfig,
    };
  }, [
    setters,
    mode,
    colorTheme,
    font,
    activeWorkspaceId,
    workspaceColorTheme,
    setWorkspaceColorTheme,
    resolvedMode,
    systemPreference,
    previewColorTheme,
    effectiveId,
    source,
    loaded,
    preset,
    appTheme,
    look,
  ]);
  const { syntaxThemeConfig } = value;
  // Light first, then dark. The pair hangs on the preset's configuration alone, so a change of
  // mode doesn't hand the highlighter a new array.
  const highlightThemes = useMemo(
    () => [getCodeHighlightTheme(syntaxThemeConfig, false), getCodeHighlightTheme(syntaxThemeConfig, true)] as const,
    [syntaxThemeConfig],
  );
  return (
    <ThemeContext value={value}>
      <HighlightThemeContext value={highlightThemes}>{children}</HighlightThemeContext>
    </ThemeContext>
  );
}
