/*
 * Builds a starter label tree: two groups with three children each, a priority that takes a number
 * and a project that takes text.
 */
import type { LabelConfig, WorkspaceLabelConfig } from './types.ts';

/**
 * The id is the lowercased name, so 'Code' gets 'code'; `more` is spread last and wins over the
 * fields before it.
 */
const label = (name: string, light: string, dark: string, more: Partial<LabelConfig> = {}): LabelConfig => ({
  id: name.toLowerCase(),
  name,
  color: { light, dark },
  ...more,
});

/**
 * Makes new objects on each call, so editing one result in place leaves the next one as it was.
 */
export function getDefaultLabelConfig(): WorkspaceLabelConfig {
  return {
    version: 1,
    labels: [
      label('Development', '#3B82F6', '#60A5FA', {
        children: [
          label('Code', '#4F46E5', '#818CF8'),
          label('Bug', '#0EA5E9', '#38BDF8'),
          label('Automation', '#06B6D4', '#22D3EE'),
        ],
      }),
      label('Content', '#8B5CF6', '#A78BFA', {
        children: [
          label('Writing', '#7C3AED', '#C4B5FD'),
          label('Research', '#A855F7', '#C084FC'),
          label('Design', '#D946EF', '#E879F9'),
        ],
      }),
      label('Priority', '#F59E0B', '#FBBF24', { valueType: 'number' }),
      { id: 'project', name: 'Project', color: 'foreground/50', valueType: 'string' },
    ],
  };
}
