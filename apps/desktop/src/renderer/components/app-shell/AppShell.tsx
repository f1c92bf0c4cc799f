/*
 * Lays out the window: top bar and banners above, then sidebar, list and panels side by side, with
 * the dialogs at the end. useShellLayout holds the widths and the open or folded state, and the
 * shell passes its values and setters to the columns, to the shell commands and to the folded
 * zones. The whole sits in a wrapper that turns inert while the canvas covers it and steps back
 * behind a fullscreen overlay. Sidebar column and panels are first drawn when the shell has been
 * uncovered once.
 */
import { cn, useRegisterDismissibleLayer } from '@velto/ui';
import { useAtomValue, useStore } from 'jotai';
import { useEffect, useMemo, useState, type CSSProperties, type PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { airOpenAtom } from '../../atoms/air.ts';
import { fullscreenOverlayOpenAtom } from '../../atoms/overlays.ts';
import { panelCountAtom } from '../../atoms/panel-stack.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigationState } from '../../context/NavigationContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { isBoardState } from '../../lib/navigation/page-id.ts';
import { announceSettingsChange } from '../../lib/settings-changes.ts';
import { overlayTransitionIn, overlayTransitionOut, scaleBackValues } from '../../lib/theme/overlay-animation.ts';
import { useToastAfterReload } from '../ui/toast-after-reload.ts';
import { WindowConnectionBanner } from './banners/TransportConnectionBanner.tsx';
import { WorkspaceAwayBanner } from './banners/WorkspaceAwayBanner.tsx';
import { ShellDialogs } from './dialogs/ShellDialogs.tsx';
import { Panels } from './panels/Panels.tsx';
import { SideColumn } from './panels/SideColumn.tsx';
import { NavigatorContent } from './screens/navigators.tsx';
import { hasPage } from './screens/pages.tsx';
import { LeftSidebar } from './sidebar/LeftSidebar.tsx';
import { TopBar } from './top-bar/TopBar.tsx';
import { useArrival } from './use-arrival.ts';
import { useFoldedZones } from './use-folded-zones.ts';
import { useShellCommands } from './use-shell-commands.ts';
import { PANEL_MIN_WIDTH, useShellLayout, type ShellLayout } from './use-shell-layout.ts';
import { useEarlyDrops } from './use-early-drops.ts';
import { useStrayFiles } from './use-stray-files.ts';
import { useUnusedChats } from './use-unused-chats.ts';

/** The sidebar of a window that has no room for it: above the list, until the user has gone somewhere. */
function FloatingSidebar({ onClose }: { onClose: () => void }) {
  // The memo keeps one layer object for as long as onClose is the same, so a new render does not
  // hand the hook another layer. Its close does the same as a click on the backdrop.
  useRegisterDismissibleLayer(useMemo(() => ({ id: 'floating-sidebar', type: 'custom', close: onClose }), [onClose]));
  return (
    <>
      <div className="absolute inset-0 z-30 animate-[fade-in_180ms] bg-[rgb(0_0_0/0.16)]" onClick={onClose} />
      <div className="bg-background border-line absolute inset-y-0 z-30 w-64 border-r pt-2 shadow-lg transition-[translate] duration-200 ease-out starting:-translate-x-full">
        <LeftSidebar isFloating onNavigate={onClose} />
      </div>
    </>
  );
}

/** The shell's pose: it steps back while something fills the window. */
function useSteppedBack(): CSSProperties {
  const isBehind = useAtomValue(fullscreenOverlayOpenAtom);
  // The direction picks the timing: one for stepping back, another for the return.
  const { duration, ease } = isBehind ? overlayTransitionIn : overlayTransitionOut;
  const timing = { transitionDuration: `${duration}s`, transitionTimingFunction: `cubic-bezier(${ease.join(',')})` };
  // The timing is returned without a transform, so that the way back to the normal pose is
  // animated too.
  if (!isBehind) return timing;
  const { scale, y, borderRadius } = scaleBackValues;
  // Clipped, or the content would stick out of the rounded corners.
  return { ...timing, transform: `translateY(${y}px) scale(${scale})`, borderRadius, overflow: 'clip' };
}

/**
 * The navigator's column, in three forms: plain and open in a compact window, absent beside a
 * board, otherwise resizable. Its stored width is capped by what the panels need: with two panels
 * the cap is the full width less twice PANEL_MIN_WIDTH, but at least 240px, which is also the
 * least a user can drag it to. No panels count as one.
 */
function ListColumn({ layout, isCompact }: { layout: ShellLayout; isCompact: boolean }) {
  const { t } = useTranslation();
  // The list gives way first: on a laptop a second panel would push the first out of the window.
  const panelsWidth = Math.max(1, useAtomValue(panelCountAtom)) * PANEL_MIN_WIDTH;
  const isBoard = isBoardState(useNavigationState()) && hasPage('board');
  // Asked before the board, so a compact window keeps its navigator there as well.
  if (isCompact) {
    return (
      <SideColumn panelRole="navigator" isOpen>
        <NavigatorContent />
      </SideColumn>
    );
  }
  if (isBoard) return null;
  return (
    <SideColumn
      panelRole="navigator"
      className="bg-navigator border-line border-r"
      isOpen={!layout.isFocusMode}
      width={layout.listWidth}
      maxWidth={`max(240px, 100% - ${panelsWidth}px)`}
      resize={{ label: t('sessionList.resize'), min: 240, max: 480, onCommit: layout.setListWidth }}
    >
      <NavigatorContent />
    </SideColumn>
  );
}

/** A window that starts on the canvas would wait for lists and a chat that nobody sees. */
function useWasSeen(): boolean {
  // Works with the store and not with useAtomValue, so that opening and closing the canvas does
  // not draw the whole shell anew.
  const store = useStore();
  const [wasSeen, setSeen] = useState(() => !store.get(airOpenAtom));
  useEffect(() => {
    if (wasSeen) return undefined;
    // Goes from false to true and stays there: covering the shell again must not unmount its lists
    // and panels.
    const look = () => setSeen((seen) => seen || !store.get(airOpenAtom));
    // The canvas may have closed between the first render and this effect, which the subscription
    // alone would miss.
    look();
    return store.sub(airOpenAtom, look);
  }, [store, wasSeen]);
  return wasSeen;
}

/** Apart from the shell, which is not drawn anew for being covered. */
function Coverable({ children }: PropsWithChildren) {
  // Children come in as a prop, so a change here draws this wrapper again and leaves their
  // elements as they were. Being inert keeps focus and clicks out of a shell that is covered but
  // still mounted.
  const isCovered = useAtomValue(airOpenAtom);
  const pose = useSteppedBack();
  useArrival(isCovered);
  return (
    <div
      className="flex h-full flex-col transition-none motion-safe:transition-transform"
      style={pose}
      inert={isCovered}
    >
      {children}
    </div>
  );
}

/** The frame of a window: top bar, sidebar, list and panels. */
export function AppShell() {
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const wasSeen = useWasSeen();
  const layout = useShellLayout();
  const { showsSidebar, isRail, isSidebarFloating } = layout;
  useShellCommands(layout.toggleSidebar, layout.toggleFocusMode);
  useFoldedZones(layout);
  useStrayFiles();
  useEarlyDrops();
  useUnusedChats();
  useToastAfterReload();
  // Passes workspace settings changes from the desktop side on to the listeners in this window;
  // what the subscription returns serves as the effect's cleanup.
  useEffect(() => desktopApi().onWorkspaceSettingsChanged(announceSettingsChange), []);
  // These limits hold for the full sidebar; a rail gets no resize handle at all.
  const sidebarResize = { label: t('sidebar.resize'), min: 180, max: 320, onCommit: layout.setSidebarWidth };
  return (
    <Coverable>
      <TopBar
        isCompact={isCompactMode}
        sidebarHostsWorkspaceSwitcher={showsSidebar}
        onToggleSidebar={layout.toggleSidebar}
      />
      <WindowConnectionBanner />
      <WorkspaceAwayBanner />
      <main className="@container/shell relative flex min-h-0 flex-1" data-mobile-menu-root="true">
        {isSidebarFloating && <FloatingSidebar onClose={layout.closeFloatingSidebar} />}
        {wasSeen && !isCompactMode && (
          <SideColumn
            panelRole="sidebar"
            isOpen={showsSidebar}
            width={layout.sidebarWidth}
            resize={isRail ? undefined : sidebarResize}
          >
            <LeftSidebar isCollapsed={isRail} onToggleCollapsed={layout.toggleRail} />
          </SideColumn>
        )}
        <div
          className={cn(
            'border-line flex min-w-0 flex-1 overflow-hidden border-t',
            showsSidebar && 'rounded-tl-(--radius-edge) border-l',
          )}
        >
          {wasSeen && (
            <Panels isCompact={isCompactMode} list={<ListColumn layout={layout} isCompact={isCompactMode} />} />
          )}
        </div>
      </main>
      <ShellDialogs />
    </Coverable>
  );
}
