/*
 * Recognises colours written as text. parseSystemColor splits a theme colour into a known name and
 * an optional opacity, and isValidSystemColor only asks whether that worked; isValidCSSColor tries
 * separate patterns and knows no colour names.
 */
import { SYSTEM_COLOR_NAMES, type SystemColorName } from './types.ts';

const SYSTEM_COLOR_PATTERN = /^([a-z]+)(?:\/(\d+))?$/;
const HEX_PATTERN = /^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i;
const OKLCH_PATTERN = /^oklch\(\s*[\d.]+\s+[\d.]+\s+[\d.]+(?:\s*\/\s*[\d.]+%?)?\s*\)$/;
const RGB_PATTERN = /^rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+\s*(?:,\s*[\d.]+\s*)?\)$/;
const HSL_PATTERN = /^hsla?\(\s*\d+\s*,\s*\d+%\s*,\s*\d+%\s*(?:,\s*[\d.]+\s*)?\)$/;

export function parseSystemColor(value: string): { name: SystemColorName; opacity?: number } | undefined {
  const [, text, digits] = SYSTEM_COLOR_PATTERN.exec(value) ?? [];
  const name = SYSTEM_COLOR_NAMES.find((known) => known === text);
  if (!name) return undefined;
  if (digits === undefined) return { name };
  const opacity = Number(digits);
  // Too high an opacity makes the whole text invalid instead of being cut to 100. "accent/0" keeps
  // an opacity of 0, which differs from having none.
  return opacity <= 100 ? { name, opacity } : undefined;
}

export function isValidSystemColor(value: string): boolean {
  return parseSystemColor(value) !== undefined;
}

/** Checks the form only: "rgb(300, 0, 0)" passes. */
export function isValidCSSColor(value: string): boolean {
  return [HEX_PATTERN, OKLCH_PATTERN, RGB_PATTERN, HSL_PATTERN].some((pattern) => pattern.test(value));
}
