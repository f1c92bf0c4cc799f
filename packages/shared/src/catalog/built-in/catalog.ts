import type { Catalog } from '../types.ts';
import { CATALOG_AUTOMATIONS } from './automations.ts';
import { CATALOG_FLOWS } from './flows.ts';
import { DEVELOPMENT_SKILLS } from './skills-development.ts';
import { OFFICE_SKILLS } from './skills-office.ts';
import { CATALOG_TOOLS } from './tools.ts';

/** Raise the version with every change of an entry: a catalog cached under the same version would hide the change. */
export const DEFAULT_CATALOG: Catalog = {
  version: 12,
  updatedAt: '2026-08-22T00:00:00.000Z',
  skills: [...DEVELOPMENT_SKILLS, ...OFFICE_SKILLS],
  tools: CATALOG_TOOLS,
  automations: CATALOG_AUTOMATIONS,
  flows: CATALOG_FLOWS,
};
