/*
 * Draws a status as a small SVG whose shape follows from the status id and whose colour comes from
 * the config or, failing that, from the id's default. Ids with an entry in `DISC_MARKS` become a
 * filled disc with a mark on it; others become a ring, which some ids dash or partly fill. An
 * unknown id ends as a plain ring. The shapes take their colour through `currentColor` from the
 * style of the `svg`.
 */
import { resolveEntityColor } from '@velto/shared/colors/display';
import { getDefaultStatusColor } from '@velto/shared/statuses/colors';
import type { StatusConfig } from '@velto/shared/statuses/types';
import { cn } from '@velto/ui';
import { useTheme } from '../../../context/ThemeContext.tsx';

const DISC_MARKS: Readonly<Record<string, string>> = {
  done: 'm5.2 8.2 1.9 1.9 3.7-4',
  cancelled: 'm5.9 5.9 4.2 4.2m0-4.2-4.2 4.2',
};

/** A status as a circle that fills as the work goes on. */
export function StatusGlyph({
  statusId,
  status,
  className,
}: {
  statusId: string;
  status?: StatusConfig;
  className?: string;
}) {
  const { isDark } = useTheme();
  const color = resolveEntityColor(status?.color ?? getDefaultStatusColor(statusId), isDark);
  // Undefined for ids without a mark, which selects the ring below.
  const mark = DISC_MARKS[statusId];
  return (
    <svg viewBox="0 0 16 16" fill="none" aria-hidden className={cn('size-3.5 shrink-0', className)} style={{ color }}>
      {mark ? (
        <>
          <circle cx="8" cy="8" r="7" fill="currentColor" />
          <path d={mark} stroke="var(--paper)" strokeWidth="1.5" strokeLinecap="round" strokeLinejoin="round" />
        </>
      ) : (
        <circle
          cx="8"
          cy="8"
          r="6"
          stroke="currentColor"
          strokeWidth="1.5"
          strokeDasharray={statusId === 'backlog' ? '2.4 2.3' : undefined}
        />
      )}
      {statusId === 'in-progress' && <path d="M8 4.4a3.6 3.6 0 0 1 0 7.2z" fill="currentColor" />}
      {statusId === 'needs-review' && <circle cx="8" cy="8" r="2.4" fill="currentColor" />}
    </svg>
  );
}
