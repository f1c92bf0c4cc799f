import { useCallback, useState } from 'react';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { useStoredState } from '../../hooks/use-stored-state.ts';
import { KEYS } from '../../lib/storage.ts';
import { useIsNarrowerThan } from '../../lib/use-window-width.ts';

/** Narrower panels would cut off the composer. */
export const PANEL_MIN_WIDTH = 440;

/**
 * The sidebar is the first to give way to a chat that lacks room. Folded, it opens above the list, until the user has
 * gone somewhere.
 */
function useSidebarFold(columnsWidth: number, isCompact: boolean) {
  const isFolded = useIsNarrowerThan(columnsWidth + PANEL_MIN_WIDTH) || isCompact;
  const place = JSON.stringify(useNavigation().navigationState);
  const [openedAt, setOpenedAt] = useState<string | null>(null);
  if (openedAt !== null && (openedAt !== place || !isFolded)) setOpenedAt(null);
  const isFloating = openedAt !== null;
  const close = useCallback(() => setOpenedAt(null), []);
  return { isFolded, isFloating, close, toggle: () => setOpenedAt(isFloating ? null : place) };
}

const RAIL_WIDTH = 56;

/** A window that was opened for one chat begins with that chat alone, whatever the others do. */
function useFocusMode() {
  const isOwnWindow = new URLSearchParams(location.search).get('focused') === 'true';
  const stored = useStoredState(KEYS.focusModeEnabled, false);
  const own = useState(true);
  return isOwnWindow ? own : stored;
}

export type ShellLayout = ReturnType<typeof useShellLayout>;

/** Which columns stand beside the panels, and how wide. */
export function useShellLayout() {
  const { isCompactMode } = useAppShellContext();
  const [isFocusMode, setFocusMode] = useFocusMode();
  const [isSidebarVisible, setSidebarVisible] = useStoredState(KEYS.sidebarVisible, true);
  const [isRail, setRail] = useStoredState(KEYS.sidebarCollapsed, false);
  const [fullSidebarWidth, setSidebarWidth] = useStoredState(KEYS.sidebarWidth, 212);
  const [listWidth, setListWidth] = useStoredState(KEYS.sessionListWidth, 300);
  const sidebarWidth = isRail ? RAIL_WIDTH : fullSidebarWidth;
  const fold = useSidebarFold(sidebarWidth + listWidth, isCompactMode);
  return {
    isFocusMode,
    isRail,
    isSidebarFloating: fold.isFloating,
    showsSidebar: isSidebarVisible && !fold.isFolded && !isFocusMode,
    sidebarWidth,
    listWidth,
    setSidebarWidth,
    setListWidth,
    closeFloatingSidebar: fold.close,
    toggleRail: () => setRail(!isRail),
    toggleFocusMode: () => setFocusMode(!isFocusMode),
    toggleSidebar: () => {
      if (isFocusMode) setFocusMode(false);
      if (fold.isFolded) fold.toggle();
      else setSidebarVisible(isFocusMode || !isSidebarVisible);
    },
  };
}
