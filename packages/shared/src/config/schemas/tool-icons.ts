import { z } from 'zod';

export const ToolIconEntrySchema = z.object({
  id: z.string().min(1),
  displayName: z.string(),
  /** A file name inside the tool icons folder. */
  icon: z.string(),
  commands: z.array(z.string()),
});

export const ToolIconsConfigSchema = z.object({ tools: z.array(ToolIconEntrySchema) });
