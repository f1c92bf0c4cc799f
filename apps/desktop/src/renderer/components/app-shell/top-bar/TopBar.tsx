import { IconButton } from '@velto/ui';
import { ArrowLeft, ArrowRight, PanelLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useHotkeyLabel } from '../../../actions/registry.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { WorkspaceSwitcher } from '../sidebar/WorkspaceSwitcher.tsx';
import { AppMenu } from './AppMenu.tsx';

interface TopBarProps {
  isCompact: boolean;
  /** The workspace control is always in exactly one place. */
  sidebarHostsWorkspaceSwitcher: boolean;
  onToggleSidebar: () => void;
}

export function TopBar({ isCompact, sidebarHostsWorkspaceSwitcher, onToggleSidebar }: TopBarProps) {
  const { t } = useTranslation();
  const { canGoBack, canGoForward, goBack, goForward } = useNavigation();
  const sidebarHotkey = useHotkeyLabel('view.toggleSidebar') ?? undefined;
  return (
    <header className="flex h-(--topbar-height) shrink-0 items-center gap-0.5 px-2.5 [&_button]:max-md:size-9">
      <AppMenu />
      {!isCompact && (
        <>
          <IconButton label={t('menu.toggleSidebar')} hotkey={sidebarHotkey} side="bottom" onClick={onToggleSidebar}>
            <PanelLeft />
          </IconButton>
          <IconButton label={t('menu.goBack')} side="bottom" disabled={!canGoBack} onClick={goBack}>
            <ArrowLeft />
          </IconButton>
          <IconButton label={t('menu.goForward')} side="bottom" disabled={!canGoForward} onClick={goForward}>
            <ArrowRight />
          </IconButton>
        </>
      )}
      {!sidebarHostsWorkspaceSwitcher && (
        <div className="ml-1 flex min-w-0 [&_button]:max-md:w-auto">
          <WorkspaceSwitcher />
        </div>
      )}
    </header>
  );
}
