import type { EntityColor } from '../colors/types.ts';

const DEFAULT_COLORS: Readonly<Record<string, EntityColor>> = {
  backlog: 'foreground/50',
  todo: 'foreground/60',
  'in-progress': 'info',
  'needs-review': 'accent',
  done: 'success',
  cancelled: 'foreground/40',
};

/** The colour of a status that has none of its own; any id gets one. */
export function getDefaultStatusColor(statusId: string): EntityColor {
  return (Object.hasOwn(DEFAULT_COLORS, statusId) && DEFAULT_COLORS[statusId]) || 'foreground/60';
}
