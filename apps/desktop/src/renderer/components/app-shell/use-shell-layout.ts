import { useState } from 'react';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useStoredState } from '../../hooks/use-stored-state.ts';
import { KEYS } from '../../lib/storage.ts';
import { useSidebarFold } from './sidebar/use-sidebar-fold.ts';

const RAIL_WIDTH = 56;

/** A window that was opened for one chat begins with that chat alone, whatever the others do. */
function useFocusMode() {
  const isOwnWindow = new URLSearchParams(location.search).get('focused') === 'true';
  const stored = useStoredState(KEYS.focusModeEnabled, false);
  const own = useState(true);
  return isOwnWindow ? own : stored;
}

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
