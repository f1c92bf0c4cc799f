/*
 * Validates a colour and explains in words what is wrong with it. The schema hands the value to
 * findColorProblems, which sends text to the system colour check and records to the light and dark
 * checks. Each message that comes back becomes an issue, so an empty list means that the value is
 * valid.
 */
import { z } from 'zod';
import { isRecord } from '../utils/is-record.ts';
import { isValidCSSColor, isValidSystemColor } from './entity-color.ts';
import { SYSTEM_COLOR_NAMES, type EntityColor } from './types.ts';

/** Checks a colour of a status or label file; the messages tell how to write one. */
export const EntityColorSchema = z.custom<EntityColor>().superRefine((value, context) => {
  // z.custom without a check accepts any value, so the messages added here are the only ones.
  for (const message of findColorProblems(value)) context.addIssue({ code: 'custom', message });
});

function findColorProblems(value: unknown): string[] {
  if (typeof value === 'string') return isValidSystemColor(value) ? [] : [describeInvalidName(value)];
  if (isRecord(value)) return findCustomColorProblems(value);
  // Numbers and null end up here; null is reported as "object", because that is its typeof.
  return [
    `Invalid color value (got ${typeof value}). Must be a system color string ("accent", "foreground/50") or a custom color object ({ "light": "#hex", "dark?": "#hex" }). See statuses.md for full color format reference.`,
  ];
}

function describeInvalidName(value: string): string {
  return `Invalid color "${value}". System colors: ${SYSTEM_COLOR_NAMES.join(', ')} (with optional /opacity 0-100). Examples: "accent", "foreground/50". For custom hex colors use an object: { "light": "#RRGGBB" }. See statuses.md for full color format reference.`;
}

function findCustomColorProblems({ light, dark }: Record<string, unknown>): string[] {
  // Without a light text the dark colour isn't looked at, so this message comes alone.
  if (typeof light !== 'string') {
    return [
      'Custom color object requires a "light" field with a valid CSS color. Example: { "light": "#EF4444", "dark": "#F87171" }. Supported formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(...), rgb(...), hsl(...).',
    ];
  }
  const problems: string[] = [];
  if (!isValidCSSColor(light)) {
    problems.push(
      `Invalid "light" color "${light}". Supported CSS formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(L C H), rgb(r, g, b), hsl(h, s%, l%). Example: "#EF4444" or "oklch(0.7 0.15 20)".`,
    );
  }
  // Only undefined counts as left out: { light: "#EF4444", dark: null } gives one problem. A bad
  // light colour doesn't stop this check, so both can be reported together.
  if (dark !== undefined && !(typeof dark === 'string' && isValidCSSColor(dark))) {
    problems.push(
      `Invalid "dark" color "${String(dark)}". Must be a valid CSS color (same formats as "light"). Omit "dark" entirely to auto-derive from light (+30% brightness).`,
    );
  }
  return problems;
}
