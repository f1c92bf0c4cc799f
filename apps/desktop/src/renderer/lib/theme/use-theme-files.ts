import type { ThemeFile, ThemeOverrides } from '@velto/shared/config/themes/theme';
import { isRecord } from '@velto/shared/utils/is-record';
import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '@velto/shared/utils/message-of';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';
import { BUNDLED_THEMES } from './bundled-themes.ts';

/** The user's own colours, undefined until they are known, and a number that changes with every theme file. */
export function useAppTheme() {
  const [appTheme, setAppTheme] = useState<ThemeOverrides | null>();
  const [revision, setRevision] = useState(0);
  useEffect(() => {
    const api = desktopApi();
    const stop = api.onAppThemeChanged((theme) => {
      setAppTheme(theme);
      setRevision((count) => count + 1);
    });
    api.getAppTheme().then(
      (theme) => setAppTheme((known) => (known === undefined ? (theme ?? null) : known)),
      () => setAppTheme(null),
    );
    return stop;
  }, []);
  return { appTheme, revision };
}

/** Follows the theme that `config.json` names: a person may write it there as well. */
export function useConfiguredColorTheme(onChange: (colorTheme: string) => void): void {
  useEffect(() => {
    const api = desktopApi();
    const stop = api.onThemePreferencesChanged((preferences) => {
      if (isRecord(preferences) && typeof preferences.colorTheme === 'string') onChange(preferences.colorTheme);
    });
    api.getColorTheme().then((colorTheme) => colorTheme && onChange(colorTheme), reportError);
    return stop;
  }, [onChange]);
}

/** The workspace's own theme: null when it follows the application, undefined until that is known. */
export function useWorkspaceColorTheme(workspaceId: string | null | undefined) {
  const [colorTheme, show] = useState<string | null | undefined>(workspaceId === undefined ? null : undefined);
  useEffect(() => {
    if (!workspaceId) return undefined;
    const api = desktopApi();
    const load = () =>
      api.getWorkspaceColorTheme(workspaceId).then(
        (themeId) => show(themeId ?? null),
        () => show((known) => known ?? null),
      );
    void load();
    // Nobody watches this file for windows, and who edited it comes back to the window to look.
    window.addEventListener('focus', load);
    const stop = api.onWorkspaceThemeChanged((change) => {
      if (change.workspaceId === workspaceId) show(change.themeId);
    });
    return () => {
      window.removeEventListener('focus', load);
      stop();
    };
  }, [workspaceId]);

  /** Shows it at once. Rejects when it isn't stored; the old one is back then. */
  const change = useCallback(
    async (themeId: string | null) => {
      if (!workspaceId) return;
      show(themeId);
      const api = desktopApi();
      try {
        await api.setWorkspaceColorTheme(workspaceId, themeId);
      } catch (failure) {
        show(colorTheme);
        throw failure;
      }
      api.broadcastWorkspaceTheme(workspaceId, themeId).catch(reportError);
    },
    [workspaceId, colorTheme],
  );
  return [colorTheme, change] as const;
}

export interface LoadedPreset {
  presetTheme: ThemeFile | null;
  themeResolvedFrom: 'none' | 'ipc' | 'fallback';
  themeLoadError: string | null;
}

const NO_PRESET: LoadedPreset = { presetTheme: null, themeResolvedFrom: 'none', themeLoadError: null };

function fallBack(themeId: string, reason: string): LoadedPreset {
  const bundled = BUNDLED_THEMES.get(themeId);
  if (bundled) console.warn(`[ThemeContext] ${reason} Falling back to bundled theme: ${themeId}`);
  else console.error(`[ThemeContext] ${reason} No bundled fallback found for: ${themeId}`);
  return {
    presetTheme: bundled ?? null,
    themeResolvedFrom: bundled ? 'fallback' : 'none',
    themeLoadError: reason,
  };
}

async function loadPreset(themeId: string): Promise<LoadedPreset> {
  if (!themeId || themeId === 'default') return NO_PRESET;
  const load = desktopApi().loadPresetTheme;
  if (!load) return fallBack(themeId, `Loading presets is not available for "${themeId}".`);
  try {
    const preset = await load(themeId);
    if (preset?.theme) return { presetTheme: preset.theme, themeResolvedFrom: 'ipc', themeLoadError: null };
    return fallBack(themeId, `Preset theme was not returned by IPC for "${themeId}".`);
  } catch (error) {
    const message = messageOf(error);
    return fallBack(themeId, `Failed to load preset theme via IPC for "${themeId}": ${message}.`);
  }
}

/** Keeps showing the preset before until the next one is there. Undefined until the first is. */
export function usePresetTheme(themeId: string | undefined, revision: number): LoadedPreset | undefined {
  const [loaded, setLoaded] = useState<LoadedPreset>();
  useEffect(() => {
    if (themeId === undefined) return undefined;
    let isCurrent = true;
    void loadPreset(themeId).then((preset) => isCurrent && setLoaded(preset));
    return () => {
      isCurrent = false;
    };
  }, [themeId, revision]);
  return loaded;
}
