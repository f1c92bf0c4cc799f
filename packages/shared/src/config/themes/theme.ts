/**
 * Defines the colours and shapes of a theme, merges two themes and turns one into CSS custom
 * properties. Colours at the top level are the light ones, and those in `dark` are laid over them
 * when dark is asked for. The key lists feed both the types and `mergeThemes`, but `themeToCSS`
 * lists its declarations itself, so a new colour needs an entry there too. The functions don't
 * change their arguments, though they may return one of them.
 */
export const COLOR_KEYS = ['background', 'foreground', 'accent', 'info', 'success', 'destructive'] as const;
/**
 * `themeToCSS` gives a surface without a colour of its own the background; `popoverSolid` tries
 * `popover` before that.
 */
export const SURFACE_KEYS = ['paper', 'navigator', 'input', 'popover', 'popoverSolid'] as const;
export const ALL_COLOR_KEYS = [...COLOR_KEYS, ...SURFACE_KEYS] as const;

export type ThemeColorKey = (typeof ALL_COLOR_KEYS)[number];
export type ThemeColors = Partial<Record<ThemeColorKey, string>>;
export type ThemeMode = 'solid' | 'scenic';

/** Names of themes of the code highlighter. */
export interface CodeHighlightThemeConfig {
  light?: string;
  dark?: string;
}

export interface ThemeOverrides extends ThemeColors {
  mode?: ThemeMode;
  backgroundImage?: string;
  /**
   * Holds colours only; mode and background image are the same for light and dark.
   */
  dark?: ThemeColors;
}

export interface ThemeFile extends ThemeOverrides {
  name?: string;
  supportedModes?: ('light' | 'dark')[];
  codeHighlightTheme?: CodeHighlightThemeConfig;
}

export interface PresetTheme {
  /** The file's name without ".json". */
  id: string;
  path: string;
  theme: ThemeFile;
}

/**
 * Names no surfaces, so in CSS each of them takes the background.
 */
export const DEFAULT_THEME: ThemeOverrides = {
  background: 'oklch(0.98 0.003 265)',
  foreground: 'oklch(0.185 0.01 270)',
  accent: 'oklch(0.58 0.22 293)',
  info: 'oklch(0.75 0.16 70)',
  success: 'oklch(0.55 0.17 145)',
  destructive: 'oklch(0.58 0.24 28)',
  dark: {
    background: 'oklch(0.145 0.015 270)',
    foreground: 'oklch(0.95 0.01 270)',
    accent: 'oklch(0.65 0.22 293)',
    info: 'oklch(0.78 0.14 70)',
    success: 'oklch(0.60 0.17 145)',
    destructive: 'oklch(0.65 0.22 28)',
  },
};

/** For places that take no colour function, such as a window's own background. */
export const BACKGROUND_HEX = { light: '#faf9fb', dark: '#302f33' } as const;

export const DEFAULT_CODE_HIGHLIGHT_THEME = { light: 'github-light', dark: 'github-dark' } as const;

export function getBackgroundColor(isDark: boolean): string {
  return isDark ? BACKGROUND_HEX.dark : BACKGROUND_HEX.light;
}

export function getCodeHighlightTheme(config: CodeHighlightThemeConfig | undefined, isDark: boolean): string {
  const side = isDark ? 'dark' : 'light';
  // `||` makes an empty name fall back as well. With only `light` configured, the dark side gets
  // "github-dark".
  return config?.[side] || DEFAULT_CODE_HIGHLIGHT_THEME[side];
}

/** Lays colours, mode and background image of `override` over `base`; everything else stays the base's. */
export function mergeThemes(base?: ThemeOverrides | null, override?: ThemeOverrides | null): ThemeOverrides {
  // With one side missing, the other is returned whole and uncopied, with its name if it has one.
  // Changing the result would change that input.
  if (!base) return override ?? {};
  if (!override) return base;
  // A key that is present with the value undefined is picked too, and so clears the base's colour.
  const merged = { ...base, ...pick(override, [...ALL_COLOR_KEYS, 'mode', 'backgroundImage']) };
  // Merged key by key, so an override with only a dark background keeps the base's dark accent.
  if (override.dark) merged.dark = { ...base.dark, ...pick(override.dark, ALL_COLOR_KEYS) };
  return merged;
}

/**
 * Null or undefined becomes an empty theme; anything else is returned as the same object.
 */
export function resolveTheme(theme?: ThemeOverrides | null): ThemeOverrides {
  return mergeThemes(undefined, theme);
}

/** "r, g, b" of a colour with three or six hex digits; null for every other form. */
export function hexToRgbValues(hex: string, darkenFactor = 1): string | null {
  const digits = /^#?([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(hex)?.[1];
  if (!digits) return null;
  // One digit per channel for the short form, two for the long one.
  const width = digits.length / 3;
  const channels = [0, 1, 2].map((index) => {
    const channel = digits.slice(index * width, (index + 1) * width);
    // A single digit is doubled: "fa0" is read as ff, aa, 00 and gives 255, 170, 0. The product
    // isn't limited to 255, so the factor should stay between 0 and 1.
    return Math.round(Number.parseInt(width === 1 ? channel + channel : channel, 16) * darkenFactor);
  });
  return channels.join(', ');
}

/** The theme as custom properties, to be put inside a rule. */
export function themeToCSS(theme: ThemeOverrides, isDark = false): string {
  // Without a `dark` part, a dark window gets the light colours.
  const colors: ThemeColors = isDark && theme.dark ? { ...theme, ...theme.dark } : theme;
  const { background, foreground, accent } = colors;
  // With no background in the theme, surfaces refer to the `--background` that applies where the
  // rule is used.
  const surface = background || 'var(--background)';
  // The "-rgb" entries are null for colours that aren't plain hex, such as those of
  // `DEFAULT_THEME`, and the filter below then drops them. `accent-rgb` is darkened to 0.7 of the
  // accent.
  const declarations: [name: string, value: string | null | undefined][] = [
    ['background', background],
    ['foreground', foreground],
    ['foreground-rgb', foreground && hexToRgbValues(foreground)],
    ['accent', accent],
    ['accent-rgb', accent && hexToRgbValues(accent, 0.7)],
    ['info', colors.info],
    ['success', colors.success],
    ['destructive', colors.destructive],
    ['paper', colors.paper || surface],
    ['navigator', colors.navigator || surface],
    ['input', colors.input || surface],
    ['popover', colors.popover || surface],
    ['popover-solid', colors.popoverSolid || colors.popover || surface],
    ['theme-mode', theme.mode || 'solid'],
  ];
  // The first declaration has no indent, since the separator only stands between them.
  return declarations
    .filter(([, value]) => value)
    .map(([name, value]) => `--${name}: ${value};`)
    .join('\n  ');
}

function pick<T extends object>(record: T, keys: readonly (keyof T)[]): Partial<T> {
  return Object.fromEntries(keys.filter((key) => key in record).map((key) => [key, record[key]])) as Partial<T>;
}
