import { parseSystemColor } from './entity-color.ts';
import type { EntityColor } from './types.ts';

/** The colour as a CSS value for inline styles. */
export function resolveEntityColor(color: EntityColor, isDark: boolean): string {
  if (typeof color === 'string') return systemColorToCSS(color);
  if (!isDark) return color.light;
  return color.dark || `hsl(from ${color.light} h s calc(l * 1.3) / alpha)`;
}

function systemColorToCSS(color: string): string {
  const parsed = parseSystemColor(color);
  // A hand-edited file can hold any text; an unknown colour must not blank the icon it tints.
  if (!parsed) return 'var(--foreground)';
  const base = `var(--${parsed.name})`;
  return parsed.opacity === undefined ? base : `color-mix(in oklab, ${base} ${parsed.opacity}%, transparent)`;
}
