export const SYSTEM_COLOR_NAMES = ['accent', 'info', 'success', 'destructive', 'foreground'] as const;

export type SystemColorName = (typeof SYSTEM_COLOR_NAMES)[number];

interface CustomColor {
  light: string;
  dark?: string;
}

/** A theme colour such as "accent" or "foreground/50" (opacity in percent), or CSS colours of one's own. */
export type EntityColor = SystemColorName | `${SystemColorName}/${number}` | CustomColor;
