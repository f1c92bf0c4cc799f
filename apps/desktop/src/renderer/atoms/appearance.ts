/*
 * Holds the choices about how the app looks, as atoms on top of `persistedAtom`, each with a
 * default for when nothing is stored. Components read and set them directly, except for the
 * experience level, which passes through a check on its way out.
 */
import { atom, useAtomValue } from 'jotai';
import { asExperienceLevel, DEFAULT_EXPERIENCE_LEVEL, type ExperienceLevel } from '../lib/sidebar/experience-levels.ts';
import { KEYS } from '../lib/storage.ts';
import { DEFAULT_PROJECT_COLOR_TREATMENT, type ProjectColorTreatment } from '../lib/theme/project-colors.ts';
import { persistedAtom } from './persisted.ts';

/** By workspace id. A workspace without an entry takes a hue from its id. */
export type WorkspaceAvatarColors = Record<string, string>;

export const workspaceAvatarColorsAtom = persistedAtom<WorkspaceAvatarColors>('workspace-avatar-colors', {});
export const showConnectionIconsAtom = persistedAtom(KEYS.showConnectionIcons, true);
export const showBackgroundFinishedChipAtom = persistedAtom('show-background-finished-chip', true);

export const projectColorTreatmentAtom = persistedAtom<ProjectColorTreatment>(
  KEYS.projectColorTreatment,
  DEFAULT_PROJECT_COLOR_TREATMENT,
);
export const useProjectColorTreatment = (): ProjectColorTreatment => useAtomValue(projectColorTreatmentAtom);

/**
 * Typed as unknown because storage may hold anything; `experienceLevelAtom` turns it into a level
 * at each read, while writes go in unchanged.
 */
const storedLevelAtom = persistedAtom<unknown>(KEYS.experienceLevel, DEFAULT_EXPERIENCE_LEVEL);

export const experienceLevelAtom = atom(
  (get) => asExperienceLevel(get(storedLevelAtom)),
  (_get, set, level: ExperienceLevel) => set(storedLevelAtom, level),
);
