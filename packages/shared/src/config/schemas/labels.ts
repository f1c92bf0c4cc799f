/*
 * Describes the labels of a workspace as a tree, in which each label may have children of the same
 * shape and rules for applying it automatically.
 */
import { z } from 'zod';
import { EntityColorSchema } from '../../colors/schema.ts';
import type { AutoLabelRule, LabelConfig } from '../../labels/types.ts';

export const AutoLabelRuleSchema = z.object({
  pattern: z.string(),
  flags: z.string().optional(),
  valueTemplate: z.string().optional(),
  description: z.string().optional(),
}) satisfies z.ZodType<AutoLabelRule>;

export const BaseLabelConfigSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  color: EntityColorSchema.optional(),
  valueType: z.enum(['string', 'number', 'date', 'link']).optional(),
  autoRules: z.array(AutoLabelRuleSchema).optional(),
});

/**
 * The getter puts off the reference to the schema until after it has been assigned, and the
 * written-out type is needed because TypeScript can't infer a type from itself.
 */
export const LabelConfigSchema: z.ZodType<LabelConfig> = BaseLabelConfigSchema.extend({
  get children() {
    return z.array(LabelConfigSchema).optional();
  },
});

export const WorkspaceLabelConfigSchema = z.object({
  version: z.number().optional(),
  labels: z.array(LabelConfigSchema),
});
