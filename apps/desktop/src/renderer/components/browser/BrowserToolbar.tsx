/*
 * Adapts one browser instance to BrowserControls and passes the action callbacks through
 * unchanged. A null instance gives an empty address with back and forward disabled, so the bar can
 * be drawn before a window exists.
 */
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { cn } from '@velto/ui';
import { BrowserControls, type BrowserControlsProps } from './BrowserControls.tsx';

type Actions = Pick<BrowserControlsProps, 'onNavigate' | 'onGoBack' | 'onGoForward' | 'onReload' | 'onStop'>;

interface BrowserToolbarProps extends Actions {
  instanceInfo: BrowserInstanceInfo | null;
  /**
   * Draws a bordered, rounded box whose child is a little lower and has no bottom line; otherwise
   * the bar takes the full width.
   */
  compact?: boolean;
}

/** The controls of one browser window, for a place inside the application's own. */
export function BrowserToolbar({ instanceInfo, compact = false, ...actions }: BrowserToolbarProps) {
  return (
    <div className={cn(compact ? 'border-line bg-background/60 rounded-lg border *:h-10 *:border-b-0' : 'w-full')}>
      <BrowserControls
        {...actions}
        url={instanceInfo?.url ?? ''}
        loading={instanceInfo?.isLoading}
        canGoBack={instanceInfo?.canGoBack}
        canGoForward={instanceInfo?.canGoForward}
      />
    </div>
  );
}
