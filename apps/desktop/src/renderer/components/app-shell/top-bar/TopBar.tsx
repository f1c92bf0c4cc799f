/*
 * Lays out the bar at the top of the window, from the menu on the left to the actions on the
 * right. It measures its own width and from that decides how many badges the actions may show. In
 * compact mode the history buttons are left out, the workspace switcher takes its compact form and
 * the badge limit is fixed at one.
 */
import { IconButton } from '@velto/ui';
import { ArrowLeft, ArrowRight } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useHotkeyLabel } from '../../../actions/registry.tsx';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { useContainerWidth } from '../../../hooks/layout/use-container-width.ts';
import { PanelLeftRounded } from '../../ui/display/glyphs.tsx';
import { WorkspaceSwitcher } from '../workspaces/WorkspaceSwitcher.tsx';
import { DesktopAppMenu } from './DesktopAppMenu.tsx';
import { MobileAppMenu } from './MobileAppMenu.tsx';
import { TopBarActions } from './TopBarActions.tsx';

/**
 * Without a shell context the optional chain gives undefined, and the desktop menu is shown.
 */
export const AppMenu = () => (useOptionalAppShellContext()?.isCompactMode ? <MobileAppMenu /> : <DesktopAppMenu />);

const RIGHT_SLOT_FULL_BADGES_THRESHOLD = 420;
const RIGHT_SLOT_TWO_BADGES_THRESHOLD = 300;

/** The right half of the bar is the actions'. Their own width would follow the badges that it decides on. */
function countBadgesThatFit(barWidth: number): number {
  // A bar of 900 has a half of 450 and gets three badges, 700 gives 350 and two, 500 gives 250 and
  // one. Both limits are inclusive, so 840 still gets three.
  if (barWidth / 2 >= RIGHT_SLOT_FULL_BADGES_THRESHOLD) return 3;
  return barWidth / 2 >= RIGHT_SLOT_TWO_BADGES_THRESHOLD ? 2 : 1;
}

interface TopBarProps {
  isCompact: boolean;
  /** The workspace control is always in exactly one place. */
  sidebarHostsWorkspaceSwitcher: boolean;
  onToggleSidebar: () => void;
}

function HistoryButtons() {
  const { t } = useTranslation();
  const { canGoBack, canGoForward, goBack, goForward } = useNavigation();
  // Turns a null label into undefined, which leaves the hotkey prop unset.
  const backKeys = useHotkeyLabel('nav.goBack') ?? undefined;
  const forwardKeys = useHotkeyLabel('nav.goForward') ?? undefined;
  return (
    <>
      <IconButton
        icon={<ArrowLeft />}
        label={t('menu.goBack')}
        hotkey={backKeys}
        side="bottom"
        disabled={!canGoBack}
        onClick={goBack}
      />
      <IconButton
        icon={<ArrowRight />}
        label={t('menu.goForward')}
        hotkey={forwardKeys}
        side="bottom"
        disabled={!canGoForward}
        onClick={goForward}
      />
    </>
  );
}

export function TopBar({ isCompact, sidebarHostsWorkspaceSwitcher, onToggleSidebar }: TopBarProps) {
  const { t } = useTranslation();
  const sidebarKeys = useHotkeyLabel('view.toggleSidebar') ?? undefined;
  const bar = useRef<HTMLElement>(null);
  // Worked out in compact mode too, since a hook can't be called conditionally, but not used
  // there.
  const badgeCount = countBadgesThatFit(useContainerWidth(bar));
  return (
    <header
      ref={bar}
      className="flex h-(--topbar-height) shrink-0 items-center gap-0.5 px-2.5 max-md:[&_button]:min-h-9 max-md:[&_button]:min-w-9"
    >
      <AppMenu />
      {/* Also in a narrow window, where nothing else leads to sources, skills and projects. */}
      <IconButton
        icon={<PanelLeftRounded strokeWidth={2} />}
        label={t('menu.toggleSidebar')}
        hotkey={sidebarKeys}
        side="bottom"
        onClick={onToggleSidebar}
      />
      {!isCompact && <HistoryButtons />}
      <div className="ml-1 flex min-w-0 flex-1">
        {!sidebarHostsWorkspaceSwitcher && <WorkspaceSwitcher variant={isCompact ? 'compact' : 'topbar'} />}
      </div>
      <TopBarActions isCompact={isCompact} maxVisibleBadges={isCompact ? 1 : badgeCount} />
    </header>
  );
}
