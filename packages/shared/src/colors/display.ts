import { isCssColor } from './css-color.ts';
import { parseSystemColor } from './entity-color.ts';
import type { EntityColor } from './types.ts';

/** A hand-edited file can hold any text; an unknown colour must not blank the icon it tints. */
const UNKNOWN = 'var(--foreground)';

/** The colour as a CSS value for inline styles. */
export function resolveEntityColor(color: EntityColor, isDark: boolean): string {
  if (typeof color === 'string') return systemColorToCSS(color);
  const { light, dark } = color;
  const chosen = String((isDark && dark) || light);
  // As a background it could name a picture on another machine, which would be loaded.
  if (!isCssColor(chosen)) return UNKNOWN;
  return isDark && !dark ? `hsl(from ${light} h s calc(l * 1.3) / alpha)` : chosen;
}

function systemColorToCSS(color: string): string {
  const parsed = parseSystemColor(color);
  if (!parsed) return UNKNOWN;
  const base = `var(--${parsed.name})`;
  return parsed.opacity === undefined ? base : `color-mix(in oklab, ${base} ${parsed.opacity}%, transparent)`;
}
