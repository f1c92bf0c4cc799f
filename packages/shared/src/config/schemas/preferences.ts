/*
 * Describes the user's preferences; every field may be absent, so an empty record is valid, and
 * most may also be null.
 */
import { z } from 'zod';

const text = z.string().nullish();

export const LocationSchema = z.object({ city: text, region: text, country: text });

export const UserPreferencesSchema = z.object({
  name: text,
  timezone: text,
  location: LocationSchema.nullish(),
  notes: text,
  diffViewer: z.record(z.string(), z.unknown()).nullish(),
  uiLanguage: text,
  includeCoAuthoredBy: z.boolean().optional(),
  updatedAt: z.number().optional(),
});
