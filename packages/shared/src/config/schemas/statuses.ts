import { z } from 'zod';
import { EntityColorSchema } from '../../colors/schema.ts';

/** An emoji, a web address or a file name; which of them it is shows when the icon is drawn. */
export const StatusIconSchema = z.string();

export const StatusConfigSchema = z.object({
  id: z.string().min(1),
  label: z.string().min(1),
  color: EntityColorSchema.optional(),
  icon: StatusIconSchema.nullish(),
  category: z.enum(['open', 'closed']),
  isFixed: z.boolean().optional(),
  isDefault: z.boolean().optional(),
  order: z.number().optional(),
});

export const WorkspaceStatusConfigSchema = z.object({
  version: z.number().optional(),
  statuses: z.array(StatusConfigSchema),
  defaultStatusId: z.string(),
});
