/*
 * Describes a skill's metadata; name and description are required, their messages say what to add,
 * and unknown keys are kept.
 */
import { z } from 'zod';

const texts = z.array(z.string()).optional();

export const SkillMetadataSchema = z.looseObject({
  name: z.string().min(1, "Add a 'name' field with a human-readable title"),
  description: z.string().min(1, "Add a 'description' field explaining what this skill does"),
  globs: texts,
  alwaysAllow: texts,
  requiredSources: texts,
  icon: z.string().optional(),
});
