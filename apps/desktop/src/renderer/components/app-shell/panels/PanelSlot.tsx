import { cn, IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useAtomValue, useSetAtom } from 'jotai';
import { ChevronLeft, X } from 'lucide-react';
import { useEffect, useId, useMemo, type RefObject } from 'react';
import { sessionSelection } from '../../../atoms/entities/entity-selection.ts';
import { useTranslation } from 'react-i18next';
import { DEFAULT_NAVIGATION_STATE, withoutDetails } from '../../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../../../shared/route-navigation.ts';
import { airOpenAtom } from '../../../atoms/air.ts';
import { closePanelAtom, focusedPanelIdAtom, type PanelStackEntry } from '../../../atoms/panel-stack.ts';
import { PanelContext, type PanelContextValue } from '../../../context/PanelContext.tsx';
import { enterChat } from '../../../lib/focus/enter-chat.ts';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { useZoneRef } from '../../../lib/focus/focus-zones.ts';
import { isAnswerInPassing } from '../../../lib/focus/interrupted-message.ts';
import { navigate } from '../../../lib/navigate.ts';
import { MultiSelectOverlay } from '../../session-list/menus/MultiSelectOverlay.tsx';
import { PANEL_MIN_WIDTH } from '../use-shell-layout.ts';
import { MainContentPanel } from './MainContentPanel.tsx';

/** The focused panel is the zone after the list, whichever page it shows. */
function usePageZone(isFocused: boolean): RefObject<HTMLElement | null> {
  const focusFirst = (isFromStart: boolean): void => {
    const panel = zoneRef.current;
    // The actions on a selection lie over the page.
    const batchAction = panel?.querySelector<HTMLElement>('[data-focus-zone="navigator"] button');
    if (batchAction) return takeFocus(batchAction);
    if (enterChat(panel, isFromStart)) return;
    takeFocus(panel?.querySelector<HTMLElement>('[data-terminal] textarea') ?? panel, { preventScroll: true });
    // A page with a composer takes the focus on from there.
    dispatchFocusInputEvent();
  };
  const zoneRef = useZoneRef<HTMLElement>({ zoneId: 'chat', enabled: isFocused, focusFirst });
  return zoneRef;
}

interface PanelSlotProps {
  entry: PanelStackEntry;
  isOnly: boolean;
  isFocused: boolean;
  isCompact?: boolean;
}

export function PanelSlot({ entry, isOnly, isFocused, isCompact = false }: PanelSlotProps) {
  const { t } = useTranslation();
  const closePanel = useSetAtom(closePanelAtom);
  const focusPanel = useSetAtom(focusedPanelIdAtom);
  const section = usePageZone(isFocused);
  const titleId = useId();
  const isCovered = useAtomValue(airOpenAtom);

  useEffect(() => {
    const row = section.current?.parentElement;
    if (!isFocused || isOnly || !row) return undefined;
    // More panels than fit stand side by side. A new one comes in at the far end, a chosen chat opens in the focused one,
    // and the list or a narrower window can leave it outside.
    const show = () => section.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
    show();
    const observer = new ResizeObserver(show);
    observer.observe(row);
    return () => observer.disconnect();
  }, [isFocused, isOnly, section, entry.route]);
  const state = useMemo(() => parseRouteToNavigationState(entry.route), [entry.route]);
  const isMultiSelectActive = sessionSelection.useIsMultiSelectActive();
  const value = useMemo<PanelContextValue>(() => {
    // Closing the only panel would lead to all chats, whichever list the user came from.
    const list = buildRouteFromNavigationState(withoutDetails(state ?? DEFAULT_NAVIGATION_STATE));
    const backToList = () => navigate(list, { skipAutoSelect: true });
    return {
      // Under the canvas it takes no focus, files or keys, and nothing in it counts as read.
      isFocusedPanel: isFocused && !isCovered,
      route: entry.route,
      titleId,
      leadingAction: isCompact && (
        <IconButton icon={<ChevronLeft />} label={t('common.backToList')} tooltip={false} onClick={backToList} />
      ),
      rightSidebarButton: !isOnly && (
        <IconButton icon={<X />} label={t('common.close')} side="bottom" onClick={() => closePanel(entry.id)} />
      ),
    };
  }, [entry.id, entry.route, state, isFocused, isCovered, isOnly, isCompact, closePanel, titleId, t]);
  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-labelledby={titleId}
      data-panel-role="content"
      data-compact={isCompact || undefined}
      className={cn(
        'bg-paper @container/panel relative flex h-full basis-0 flex-col overflow-hidden outline-none',
        !isOnly && 'border-line border-l first:border-l-0',
        !isOnly && !isFocused && '[--paper:var(--navigator)]',
      )}
      style={isOnly ? { flexGrow: 1, minWidth: 0 } : { flexGrow: entry.proportion, minWidth: PANEL_MIN_WIDTH }}
      onPointerDownCapture={({ target }) => !isFocused && !isAnswerInPassing(target) && focusPanel(entry.id)}
      // What a key has pressed here would else open in the place of the page beside it.
      onClickCapture={({ detail }) => !isFocused && detail === 0 && focusPanel(entry.id)}
      // Else the shortcuts of whoever goes on writing here would change the chat beside it.
      onFocusCapture={({ target }) => !isFocused && target.closest('[data-composer]') && focusPanel(entry.id)}
    >
      <PanelContext value={value}>
        {/* What is typed would go unseen into the chat below the selection, and Enter would send it. */}
        <div className="contents" inert={isFocused && state?.navigator === 'sessions' && isMultiSelectActive}>
          <MainContentPanel state={state} />
        </div>
      </PanelContext>
      {isFocused && <MultiSelectOverlay navigator={state?.navigator} />}
    </section>
  );
}
