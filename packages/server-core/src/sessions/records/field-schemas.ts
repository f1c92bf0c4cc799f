import { THINKING_LEVEL_IDS } from '@velto/shared/config/models/thinking';
import { SESSION_FIELDS, type FieldWith, type SessionFields } from '@velto/shared/sessions/types';
import { z } from 'zod';

/** Of the types whose fields come from outside. */
const SCHEMAS = {
  text: z.string(),
  texts: z.array(z.string()),
  boolean: z.boolean(),
  number: z.number(),
  permissionMode: z.enum(['safe', 'ask', 'allow-all']),
  thinkingLevel: z.enum(THINKING_LEVEL_IDS),
};

/** `optional` says what becomes of a field that is missing or of the wrong kind. */
export function schemasOf<Field extends FieldWith<'given'> | FieldWith<'travels'>>(
  fields: readonly Field[],
  optional: (schema: z.ZodType) => z.ZodType,
): { [Each in Field]: z.ZodType<SessionFields[Each]> } {
  const entries = fields.map((field) => [field, optional(SCHEMAS[SESSION_FIELDS[field].type])]);
  return Object.fromEntries(entries);
}
