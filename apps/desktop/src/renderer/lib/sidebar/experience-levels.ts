/**
 * Decides which sidebar entries a stored level shows. `asExperienceLevel` turns whatever was
 * stored into a level, `isNavVisibleAt` judges one id by the table of what each level adds, and
 * `sidebarAtLevel` applies that to a whole list. Levels add up, so a higher one keeps what the
 * lower ones show.
 */
export const EXPERIENCE_LEVELS = [100, 200, 300, 400, 500] as const;

/** Chooses what the sidebar shows; no feature is switched off by it. */
export type ExperienceLevel = (typeof EXPERIENCE_LEVELS)[number];

export const DEFAULT_EXPERIENCE_LEVEL: ExperienceLevel = 100;

/** What each level adds. An entry that isn't here is always shown. */
const UNLOCKED_AT: Readonly<Record<ExperienceLevel, readonly string[]>> = {
  100: ['nav:chats', 'nav:sources'],
  200: ['nav:skills'],
  300: ['nav:projects', 'nav:automations', 'nav:air'],
  400: ['nav:tasks', 'nav:flows', 'nav:colleagues'],
  500: ['nav:terminals'],
};

const GOVERNED = Object.values(UNLOCKED_AT).flat();

export const levelNameKey = (level: ExperienceLevel): string => `level.${level}`;
export const levelAddsKey = (level: ExperienceLevel): string => `level.${level}.adds`;
export const addedAt = (level: ExperienceLevel): readonly string[] => UNLOCKED_AT[level];

export const navIdsAt = (level: ExperienceLevel): ReadonlySet<string> =>
  new Set(EXPERIENCE_LEVELS.filter((step) => step <= level).flatMap(addedAt));

export function isNavVisibleAt(level: ExperienceLevel, id: string): boolean {
  // The colon binds `nav:sources:mcp` to `nav:sources`, but keeps an id such as `nav:airport`
  // apart from `nav:air`.
  const parent = GOVERNED.find((governed) => id === governed || id.startsWith(`${governed}:`));
  return parent === undefined || navIdsAt(level).has(parent);
}

/** A heading goes with the last of its entries. */
export function sidebarAtLevel<Item extends { id: string; type?: string }>(
  items: readonly Item[],
  level: ExperienceLevel,
): Item[] {
  const kept = items.filter(({ id, type }) => type === 'section' || isNavVisibleAt(level, id));
  // Needs the filtered list, since hidden entries must not hold a heading. Separators are skipped,
  // and a heading directly before another one goes.
  const headsSomething = (index: number) => {
    const next = kept.slice(index + 1).find(({ type }) => type !== 'separator');
    return next !== undefined && next.type !== 'section';
  };
  return kept.filter(({ type }, index) => type !== 'section' || headsSomething(index));
}

/**
 * Compares strictly: the number 300 is a level, the string "300" gives the default.
 */
export const asExperienceLevel = (value: unknown): ExperienceLevel =>
  EXPERIENCE_LEVELS.find((level) => level === value) ?? DEFAULT_EXPERIENCE_LEVEL;
