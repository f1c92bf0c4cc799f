import { describeTool, escapeToLine, type ActivityItem } from '@velto/ui';
import { lazy, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../ui/dialog.tsx';
import type { OverlayState } from '../use-turn-actions.ts';

// Diffs and results need the code viewers, which a conversation without a look at them never loads.
const ActivityDetails = lazy(() => import('./ActivityDetails.tsx'));
const ChangesView = lazy(() => import('./ChangesView.tsx'));

function ActivityTitle({ activity }: { activity: ActivityItem }) {
  const { t } = useTranslation();
  const { labelKey, name, target } = describeTool(activity);
  return (
    <>
      {labelKey ? t(labelKey) : name}
      {target && <span className="text-muted ml-2 font-mono text-sm font-normal">{escapeToLine(target)}</span>}
    </>
  );
}

interface ActivityOverlayProps {
  overlay: OverlayState | null;
  onClose: () => void;
}

/** The detail behind a turn: one call with its input and output, or what was changed in files. */
export function ActivityOverlay({ overlay, onClose }: ActivityOverlayProps) {
  const { t } = useTranslation();
  return (
    <Dialog open={overlay !== null} onOpenChange={(open) => !open && onClose()}>
      {overlay && (
        <DialogContent className="max-h-[min(800px,calc(100%-48px))] max-w-[960px] gap-0 overflow-hidden p-0 [&>button]:top-2.5">
          <DialogHeader className="border-line h-12 shrink-0 justify-center border-b pl-5">
            <DialogTitle className="truncate">
              {overlay.type === 'activity' ? <ActivityTitle activity={overlay.activity} /> : t('turn.changes')}
            </DialogTitle>
          </DialogHeader>
          <div className="min-h-0 flex-1 overflow-y-auto">
            <Suspense fallback={null}>
              {overlay.type === 'activity' ? (
                <ActivityDetails activity={overlay.activity} />
              ) : (
                <ChangesView {...overlay} />
              )}
            </Suspense>
          </div>
        </DialogContent>
      )}
    </Dialog>
  );
}
