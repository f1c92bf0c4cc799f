import { lazy, Suspense } from 'react';
import type { OverlayViewProps } from './OverlayView.tsx';

// Diffs and results need the viewers, which a conversation without a look at them never loads.
const OverlayView = lazy(() => import('./OverlayView.tsx'));

type ActivityOverlayProps = Omit<OverlayViewProps, 'overlay'> & { overlay: OverlayViewProps['overlay'] | null };

/** The detail behind a turn: one call with its input and output, what was changed in files, or its text. */
export function ActivityOverlay({ overlay, ...props }: ActivityOverlayProps) {
  return <Suspense>{overlay && <OverlayView overlay={overlay} {...props} />}</Suspense>;
}
