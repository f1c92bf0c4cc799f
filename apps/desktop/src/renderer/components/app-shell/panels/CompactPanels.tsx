/*
 * Lays out a narrow window as two full-size layers, the navigator and one detail panel, of which
 * one is in front. The route decides whether a page is open, and the focused id picks its panel
 * from the stack. The last open panel is kept in local state, so that it can still be drawn while
 * it slides away.
 */
import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useState, type ReactNode } from 'react';
import { isDetailNavState } from '../../../../shared/navigation-state.ts';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { focusedPanelIdAtom, panelStackAtom, type PanelStackEntry } from '../../../atoms/panel-stack.ts';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { FabNewChat } from '../FabNewChat.tsx';
import { NavigatorContent } from '../screens/NavigatorContent.tsx';
import { isBoardState } from '../screens/page-id.ts';
import { PanelSlot } from './PanelSlot.tsx';

interface CompactPanelTransitionProps {
  side: 'navigator' | 'detail';
  isInFront: boolean;
  children: ReactNode;
}

/** What is out of sight stays mounted, and so keeps its scroll position. */
function CompactPanelTransition({ side, isInFront, children }: CompactPanelTransitionProps) {
  // inert keeps focus and clicks out of the hidden layer. Visibility is part of the transition, so
  // a leaving layer stays visible until its slide ends. The navigator shifts by only 30%, while
  // the detail moves out by its full width.
  return (
    <div
      inert={!isInFront}
      data-panel-role={side === 'navigator' ? side : undefined}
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

/** A narrow window shows the list, or the one thing that is open, which slides over it. */
export function CompactPanels() {
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  const { navigationState } = useNavigation();
  const registry = useActionRegistry();
  const hasPage = isDetailNavState(navigationState) || isBoardState(navigationState);
  // Undefined both when the route shows just a list and when the focused panel isn't in the stack;
  // either way the navigator comes to the front.
  const open = hasPage ? panels.find(({ id }) => id === focusedId) : undefined;
  // The route has lost its item by the time that the page slides out.
  const [shown, setShown] = useState<PanelStackEntry>();
  // Setting state while rendering makes React render again at once, before anything is painted.
  // The comparison ends the loop, and the test for open keeps the old entry when the page closes.
  if (open && open !== shown) setShown(open);
  return (
    <div className="relative min-w-0 flex-1 overflow-clip">
      <CompactPanelTransition side="navigator" isInFront={!open}>
        <NavigatorContent />
      </CompactPanelTransition>
      <CompactPanelTransition side="detail" isInFront={Boolean(open)}>
        {shown && <PanelSlot key={shown.id} entry={shown} isOnly isFocused={Boolean(open)} isCompact />}
      </CompactPanelTransition>
      {!open && navigationState.navigator === 'sessions' && (
        <FabNewChat onClick={() => registry.execute('app.newChat')} />
      )}
    </div>
  );
}
