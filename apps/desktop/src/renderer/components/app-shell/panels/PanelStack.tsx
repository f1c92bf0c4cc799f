import { cn, IconButton } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { ChevronLeft, X } from 'lucide-react';
import { Fragment, useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { DEFAULT_NAVIGATION_STATE, withoutDetails } from '../../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../../../shared/route-navigation.ts';
import {
  closePanelAtom,
  focusedPanelIdAtom,
  panelStackAtom,
  type PanelStackEntry,
} from '../../../atoms/panel-stack.ts';
import { PanelContext, type PanelContextValue } from '../../../context/PanelContext.tsx';
import { navigate } from '../../../lib/navigate.ts';
import { MainContentPanel } from './MainContentPanel.tsx';
import { PANEL_MIN_WIDTH } from './panel-constants.ts';
import { PanelResizeSash } from './PanelResizeSash.tsx';

interface PanelSlotProps {
  entry: PanelStackEntry;
  isOnly: boolean;
  isFocused: boolean;
  isCompact: boolean;
}

export function PanelSlot({ entry, isOnly, isFocused, isCompact }: PanelSlotProps) {
  const { t } = useTranslation();
  const closePanel = useSetAtom(closePanelAtom);
  const focusPanel = useSetAtom(focusedPanelIdAtom);
  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    // More panels than fit stand side by side, and a new one comes in at the far end.
    if (isFocused && !isOnly) section.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
  }, [isFocused, isOnly]);
  const state = useMemo(() => parseRouteToNavigationState(entry.route), [entry.route]);
  const value = useMemo<PanelContextValue>(() => {
    const close = () => closePanel(entry.id);
    const list = buildRouteFromNavigationState(withoutDetails(state ?? DEFAULT_NAVIGATION_STATE));
    const backToList = () => navigate(list, { skipAutoSelect: true });
    return {
      isFocusedPanel: isFocused,
      leadingAction: isCompact && (
        <IconButton label={t('common.backToList')} tooltip={false} className="size-9" onClick={backToList}>
          <ChevronLeft />
        </IconButton>
      ),
      rightSidebarButton: !isOnly && !isCompact && (
        <IconButton label={t('common.close')} side="bottom" onClick={close}>
          <X />
        </IconButton>
      ),
    };
  }, [entry.id, state, isFocused, isOnly, isCompact, closePanel, t]);
  return (
    <section
      ref={section}
      data-panel-role="content"
      className={cn(
        'bg-paper @container/panel relative flex h-full flex-col overflow-hidden',
        !isOnly && 'border-line border-l first:border-l-0',
      )}
      style={isOnly ? { flex: '1 1 0', minWidth: 0 } : { flex: `${entry.proportion} 1 0`, minWidth: PANEL_MIN_WIDTH }}
      onPointerDownCapture={() => !isFocused && focusPanel(entry.id)}
    >
      <PanelContext value={value}>
        <MainContentPanel state={state} />
      </PanelContext>
    </section>
  );
}

export function PanelStack() {
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  return (
    <div className="flex min-w-0 flex-1 overflow-x-auto overflow-y-hidden">
      {panels.map((entry, index) => (
        <Fragment key={entry.id}>
          {index > 0 && <PanelResizeSash leftIndex={index - 1} rightIndex={index} />}
          <PanelSlot
            entry={entry}
            isOnly={panels.length === 1}
            isFocused={panels.length === 1 || entry.id === focusedId}
            isCompact={false}
          />
        </Fragment>
      ))}
      {panels.length === 0 && (
        <section className="bg-paper flex min-w-0 flex-1 flex-col">
          <MainContentPanel state={DEFAULT_NAVIGATION_STATE} />
        </section>
      )}
    </div>
  );
}
