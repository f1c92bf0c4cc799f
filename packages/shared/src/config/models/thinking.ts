/**
 * Defines the scale of thinking levels and what each level turns into: translation keys, an effort
 * and a token budget. The list of ids is the source of the type, the entries and the validity
 * check, so a level is added here first. The two tables are records over that type, and the
 * compiler rejects them until they have the new level as well.
 */
export const THINKING_LEVEL_IDS = ['off', 'low', 'medium', 'high', 'xhigh', 'max'] as const;

export type ThinkingLevel = (typeof THINKING_LEVEL_IDS)[number];

export const DEFAULT_THINKING_LEVEL: ThinkingLevel = 'medium';

interface ThinkingLevelEntry {
  id: ThinkingLevel;
  nameKey: string;
  descriptionKey: string;
}

export const THINKING_LEVELS: readonly ThinkingLevelEntry[] = THINKING_LEVEL_IDS.map((id) => ({
  id,
  nameKey: `thinking.${id}`,
  descriptionKey: `thinking.${id}Desc`,
}));

export type ThinkingEffort = Exclude<ThinkingLevel, 'off'>;

/**
 * "off" has no effort, so it gives null, which callers must handle apart from the other levels.
 */
export const THINKING_TO_EFFORT: Readonly<Record<ThinkingLevel, ThinkingEffort | null>> = {
  off: null,
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
};

/** Thinking budgets in tokens. */
export const TOKEN_BUDGETS: Readonly<Record<'haiku' | 'default', Readonly<Record<ThinkingLevel, number>>>> = {
  haiku: { off: 0, low: 2000, medium: 4000, high: 6000, xhigh: 7000, max: 8000 },
  default: { off: 0, low: 4000, medium: 10000, high: 20000, xhigh: 26000, max: 32000 },
};

/**
 * The comparison is exact: "High" or " high" is not a level.
 */
export function isValidThinkingLevel(value: unknown): value is ThinkingLevel {
  return (THINKING_LEVEL_IDS as readonly unknown[]).includes(value);
}

/** Reads a stored level; "think" comes from an older scale of three, where it was the middle. */
export function normalizeThinkingLevel(value: unknown): ThinkingLevel | undefined {
  if (value === 'think') return 'medium';
  return isValidThinkingLevel(value) ? value : undefined;
}

/**
 * Any name with "haiku" in it, in upper or lower case, takes the smaller row: "max" gives 8000
 * there and 32000 for other models.
 */
export function getThinkingTokens(level: ThinkingLevel, model: string): number {
  const row = model.toLowerCase().includes('haiku') ? 'haiku' : 'default';
  return TOKEN_BUDGETS[row][level];
}

export function getThinkingLevelNameKey(level: ThinkingLevel): string {
  return `thinking.${level}`;
}
