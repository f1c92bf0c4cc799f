import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useState, type ReactNode } from 'react';
import { isDetailNavState } from '../../../../shared/navigation-state.ts';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { focusedPanelIdAtom, panelStackAtom, type PanelStackEntry } from '../../../atoms/panel-stack.ts';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { isBoardState } from '../../../lib/navigation/page-id.ts';
import { FabNewChat } from '../FabNewChat.tsx';
import { PanelStack } from './PanelStack.tsx';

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
        'bg-paper absolute inset-0 isolate flex transition-[translate,visibility] duration-250 ease-out',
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
