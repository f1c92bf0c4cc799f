export const PROJECT_COLORS = {
  indigo: '#6366f1',
  emerald: '#10b981',
  amber: '#f59e0b',
  red: '#ef4444',
  pink: '#ec4899',
  teal: '#14b8a6',
  purple: '#a855f7',
  slate: '#64748b',
} as const;

export const PROJECT_COLOR_PALETTE: readonly string[] = Object.values(PROJECT_COLORS);

/** How a row shows its project: by a bar along its edge, or also by a faint wash behind it. */
export type ProjectColorTreatment = 'stripe' | 'stripe-tint';

export const DEFAULT_PROJECT_COLOR_TREATMENT: ProjectColorTreatment = 'stripe';
