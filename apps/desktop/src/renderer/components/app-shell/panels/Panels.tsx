import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Plus } from 'lucide-react';
import { Fragment, memo, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { DEFAULT_NAVIGATION_STATE, isDetailNavState } from '../../../../shared/navigation-state.ts';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { focusedPanelIdAtom, panelStackAtom, type PanelStackEntry } from '../../../atoms/panel-stack.ts';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { isBoardState } from '../../../lib/navigation/page-id.ts';
import { MainContentPanel } from './MainContentPanel.tsx';
import { PanelResizeSash } from './PanelResizeSash.tsx';
import { PanelSlot } from './PanelSlot.tsx';

interface PanelStackProps {
  /** A narrow window has room for one panel. */
  compact?: { shown?: PanelStackEntry; isInFront: boolean };
}

/** The open panels side by side. */
const PanelStack = memo(function PanelStack({ compact }: PanelStackProps) {
  const stack = useAtomValue(panelStackAtom);
  const panels = compact ? [compact.shown].filter((entry) => entry !== undefined) : stack;
  const focusedId = useAtomValue(focusedPanelIdAtom);
  const isOnly = panels.length === 1;
  return (
    <div className="flex min-w-0 flex-1 overflow-x-auto overflow-y-hidden">
      {panels.map((entry, index) => (
        <Fragment key={entry.id}>
          {index > 0 && <PanelResizeSash leftIndex={index - 1} rightIndex={index} />}
          <PanelSlot
            entry={entry}
            isOnly={isOnly}
            isFocused={compact ? compact.isInFront : isOnly || entry.id === focusedId}
            isCompact={Boolean(compact)}
          />
        </Fragment>
      ))}
      {!compact && panels.length === 0 && (
        <section className="bg-paper flex min-w-0 flex-1 flex-col">
          <MainContentPanel state={DEFAULT_NAVIGATION_STATE} />
        </section>
      )}
    </div>
  );
});

/** Stands beside the sliding panels, so that it keeps its corner while they move, and below sheets and the sidebar. */
export function FabNewChat({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      aria-label={t('menu.newChat')}
      className="bg-foreground text-background absolute right-4 bottom-[calc(16px+env(safe-area-inset-bottom))] z-20 flex size-14 items-center justify-center rounded-full shadow-lg transition-transform duration-150 hover:scale-105 active:scale-95"
      onClick={onClick}
    >
      <Plus className="size-6" strokeWidth={2} />
    </button>
  );
}

interface CompactPanelTransitionProps {
  side: 'navigator' | 'detail';
  isCompact: boolean;
  isInFront: boolean;
  children: ReactNode;
}

/** What is out of sight stays mounted, and so keeps its scroll position. */
function CompactPanelTransition({ side, isCompact, isInFront, children }: CompactPanelTransitionProps) {
  if (!isCompact) return <div className="contents">{children}</div>;
  return (
    <div
      inert={!isInFront}
      className={cn(
        'bg-paper absolute inset-0 isolate flex duration-250 ease-out',
        // What comes in takes the focus at once, which it could not while it is invisible.
        isInFront ? 'transition-[translate]' : 'transition-[translate,visibility]',
        '[&_[data-list-role]]:pb-[env(safe-area-inset-bottom)] [&_[data-list-role=sessions]]:pb-[calc(72px+env(safe-area-inset-bottom))]!',
        !isInFront && ['invisible', side === 'navigator' ? '-translate-x-[30%]' : 'translate-x-full'],
      )}
    >
      {children}
    </div>
  );
}

/**
 * A narrow window shows the list, or the one thing that is open, which slides over it. A wide one has the same tree:
 * a page that was mounted anew with the window's width would lose its dialogs, and what was typed in them.
 */
export function Panels({ isCompact, list }: { isCompact: boolean; list: ReactNode }) {
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  const { navigationState } = useNavigation();
  const registry = useActionRegistry();
  const hasPage = isDetailNavState(navigationState) || isBoardState(navigationState);
  const open = isCompact && hasPage ? panels.find(({ id }) => id === focusedId) : undefined;
  // The route has lost its item by the time that the page slides out.
  const [shown, setShown] = useState<PanelStackEntry>();
  if ((open || !isCompact) && open !== shown) setShown(open);
  return (
    <div className={isCompact ? 'relative min-w-0 flex-1 overflow-clip' : 'contents'}>
      <CompactPanelTransition side="navigator" isCompact={isCompact} isInFront={!open}>
        {list}
      </CompactPanelTransition>
      <CompactPanelTransition side="detail" isCompact={isCompact} isInFront={Boolean(open)}>
        <PanelStack compact={isCompact ? { shown, isInFront: Boolean(open) } : undefined} />
      </CompactPanelTransition>
      {isCompact && !open && navigationState.navigator === 'sessions' && (
        <FabNewChat onClick={() => registry.execute('app.newChat')} />
      )}
    </div>
  );
}
