/*
 * Holds what is needed to show a permission mode: its text keys, its colours and its icon. Both
 * tables are records over PermissionMode, so a mode added to that type does not compile until it
 * has an entry in each.
 */
import { PERMISSION_MODE_CONFIG, type PermissionMode } from '@velto/shared/permissions/mode-types';
import { cn } from '@velto/ui';

/**
 * The values are translation keys, not texts to show.
 */
interface ModeTexts {
  name: string;
  short: string;
  description: string;
}

export const MODE_KEYS: Readonly<Record<PermissionMode, ModeTexts>> = {
  safe: { name: 'mode.explore', short: 'mode.exploreShort', description: 'mode.exploreFullDesc' },
  ask: { name: 'mode.askToEdit', short: 'mode.askToEditShort', description: 'mode.askFullDesc' },
  'allow-all': { name: 'mode.execute', short: 'mode.executeShort', description: 'mode.executeFullDesc' },
};

/** Colours of a mode as text and as a faint ground. */
export const MODE_TINTS: Readonly<Record<PermissionMode, string>> = {
  safe: 'text-muted bg-fill-2',
  ask: 'text-info-ink bg-info/12',
  'allow-all': 'text-accent-ink bg-accent/10',
};

/**
 * Drawn in currentColor, so it takes the text colour of its surroundings. It is hidden from screen
 * readers, so the text beside it must name the mode.
 */
export function ModeIcon({ mode, className }: { mode: PermissionMode; className?: string }) {
  return (
    <svg
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
      className={cn('size-3.5 shrink-0', className)}
    >
      <path d={PERMISSION_MODE_CONFIG[mode].svgPath} />
    </svg>
  );
}
