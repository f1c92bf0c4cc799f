import { cn, Hint, IconButton } from '@velto/ui';
import { useAtom } from 'jotai';
import { ChevronsLeft, ChevronsRight, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { experienceLevelAtom } from '../../../atoms/appearance.ts';
import { useActionRegistry, useHotkeyLabel } from '../../../actions/registry.tsx';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useStoredState } from '../../../hooks/use-stored-state.ts';
import type { ExperienceLevel } from '../../../lib/sidebar/experience-levels.ts';
import { getWalkOrder } from '../../../lib/sidebar/sidebar-items.ts';
import { KEYS } from '../../../lib/storage.ts';
import { toggled } from '../../../lib/toggled.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';
import { SidebarUpdateBanner } from '../banners/SidebarUpdateBanner.tsx';
import { ScreenBoundary } from '../screens/ScreenBoundary.tsx';
import { WorkspaceSwitcher } from '../workspaces/WorkspaceSwitcher.tsx';
import { ExperienceLevelSwitcher } from './ExperienceLevelSwitcher.tsx';
import { SidebarContext } from './SidebarButton.tsx';
import { SidebarEntries, SidebarFoot } from './SidebarEntries.tsx';
import { NewChatMenu } from './SidebarMenu.tsx';
import { useSidebarItems } from './use-sidebar-items.tsx';
import { useSidebarKeys } from './use-sidebar-keys.ts';
import { useSortableStatuses } from './use-sortable-statuses.ts';

const CLOSED_AT_FIRST = ['nav:labels', 'nav:views', 'nav:sources'];

function NewChatButton({ isCollapsed }: { isCollapsed: boolean }) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const hotkey = useHotkeyLabel('app.newChat') ?? undefined;
  return (
    <ContextMenu menu={<NewChatMenu />}>
      <div>
        <Hint label={t('menu.newChat')} hotkey={hotkey} side="right">
          <button
            type="button"
            aria-label={t('menu.newChat')}
            className="bg-paper ring-line-strong hover:bg-fill-1 flex h-[34px] w-full items-center gap-2 rounded-md px-2.5 font-medium shadow-xs ring-1 ring-inset pointer-coarse:h-11"
            onClick={() => registry.execute('app.newChat')}
          >
            <Plus className="size-4 shrink-0" />
            {!isCollapsed && <span className="truncate">{t('menu.newChat')}</span>}
          </button>
        </Hint>
      </div>
    </ContextMenu>
  );
}

interface PlacesProps {
  level: ExperienceLevel;
  isCollapsed: boolean;
  onNavigate?: () => void;
}

function Places({ level, isCollapsed, onNavigate }: PlacesProps) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [storedIds, setClosedIds] = useStoredState(KEYS.collapsedSidebarItems, CLOSED_AT_FIRST, activeWorkspaceId);
  const closedIds = Array.isArray(storedIds) ? storedIds : CLOSED_AT_FIRST;
  const isExpanded = (id: string) => !isCollapsed && !closedIds.includes(id);
  const toggle = (id: string) => setClosedIds(toggled(closedIds, id));
  const { SortableStatuses, onPointerMove } = useSortableStatuses();
  const items = useSidebarItems(level, onNavigate);
  const footAt = isCollapsed ? -1 : items.findIndex(({ id }) => id === 'section:settings');
  const { tabStopId, zoneProps } = useSidebarKeys(getWalkOrder(items, isExpanded));
  return (
    <nav
      {...zoneProps}
      onPointerMove={onPointerMove}
      aria-label={t('sidebar.mainNavigation')}
      className="flex min-h-0 flex-1 flex-col"
    >
      <SidebarContext value={{ isCollapsed, SortableStatuses, tabStopId, isExpanded, toggle }}>
        <div className="-mr-2.5 flex min-h-0 flex-1 flex-col gap-px overflow-x-hidden overflow-y-scroll pointer-coarse:mr-0">
          <SidebarEntries items={footAt < 0 ? items : items.slice(0, footAt)} />
        </div>
        {footAt >= 0 && <SidebarFoot items={items.slice(footAt)} />}
      </SidebarContext>
    </nav>
  );
}

interface LeftSidebarProps {
  /** Icons alone, in a narrow rail. */
  isCollapsed?: boolean;
  onToggleCollapsed?: () => void;
  /** Above the list; the top bar then has the workspace. */
  isFloating?: boolean;
  onNavigate?: () => void;
}

export function LeftSidebar({ isCollapsed = false, onToggleCollapsed, isFloating, onNavigate }: LeftSidebarProps) {
  const { t } = useTranslation();
  const [level, setLevel] = useAtom(experienceLevelAtom);
  return (
    <div className="flex h-full flex-col gap-3 px-2.5 pb-2">
      {!isFloating && <WorkspaceSwitcher variant={isCollapsed ? 'rail' : 'sidebar'} />}
      <NewChatButton isCollapsed={isCollapsed} />
      <ScreenBoundary>
        <Places level={level} isCollapsed={isCollapsed} onNavigate={onNavigate} />
      </ScreenBoundary>
      <SidebarUpdateBanner collapsed={isCollapsed} />
      <div className={cn('flex items-center gap-1', isCollapsed && 'flex-col')}>
        <ExperienceLevelSwitcher level={level} onChange={setLevel} isCollapsed={isCollapsed} />
        {onToggleCollapsed && (
          <IconButton
            label={t(isCollapsed ? 'sidebar.showNames' : 'sidebar.iconsOnly')}
            side="right"
            onClick={onToggleCollapsed}
          >
            {isCollapsed ? <ChevronsRight /> : <ChevronsLeft />}
          </IconButton>
        )}
      </div>
    </div>
  );
}
