import { themeToCSS, type ThemeFile, type ThemeOverrides } from '@velto/shared/config/themes/theme';

export type ColorMode = 'light' | 'dark';

export interface ThemeChoice {
  preset: ThemeFile | null;
  /** The user's own colours, laid over every preset. */
  appTheme: ThemeOverrides | null;
  resolvedMode: ColorMode;
  systemPreference: ColorMode;
}

/** What a theme makes of a document. */
export interface DocumentLook {
  mode: ColorMode;
  isScenic: boolean;
  /** The window's colours are not those that the system or the theme expects behind it. */
  isMismatched: boolean;
  /** Custom properties; empty for the colours of the style sheet. */
  css: string;
  backgroundImage?: string;
}

export const layOver = (preset: ThemeFile | null, appTheme: ThemeOverrides | null): ThemeFile => ({
  ...preset,
  ...appTheme,
});

export function decideLook({ preset, appTheme, resolvedMode, systemPreference }: ThemeChoice): DocumentLook {
  const theme = layOver(preset, appTheme);
  const { backgroundImage } = theme;
  const isScenic = theme.mode === 'scenic' && Boolean(backgroundImage);
  const supported = preset?.supportedModes ?? [];
  // A theme for one mode has no colours for the other, whatever the user's mode is.
  const onlyMode = supported.length === 1 ? supported[0] : undefined;
  const mode = isScenic ? 'dark' : (onlyMode ?? resolvedMode);
  return {
    mode,
    isScenic,
    isMismatched: (supported.length > 0 && !supported.includes(resolvedMode)) || resolvedMode !== systemPreference,
    css: Object.keys(theme).length === 0 ? '' : colorProperties(theme, mode === 'dark'),
    ...(isScenic && { backgroundImage }),
  };
}

/** Surfaces follow the background. A theme that has none changes single colours and leaves the surfaces alone. */
function colorProperties(theme: ThemeFile, isDark: boolean): string {
  const properties = themeToCSS(theme, isDark).split(/\n\s*/);
  const hasBackground = properties.some((property) => property.startsWith('--background:'));
  return properties.filter((property) => hasBackground || !property.endsWith('var(--background);')).join(' ');
}
