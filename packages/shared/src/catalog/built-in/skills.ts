/*
 * Joins the development and office skills into one list, development skills first.
 */
import type { SkillCatalogEntry } from '../types.ts';
import { DEVELOPMENT_SKILLS } from './skills-development.ts';
import { OFFICE_SKILLS } from './skills-office.ts';

export const CATALOG_SKILLS: SkillCatalogEntry[] = [...DEVELOPMENT_SKILLS, ...OFFICE_SKILLS];
