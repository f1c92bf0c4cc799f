/*
 * Lays out the sidebar, with the workspace switcher, new-chat button, navigation entries, update
 * banner and level switcher, either in full or as a narrow rail of icons. The chosen level goes
 * into building the items; these and the closed sections give the order in which the keys walk.
 * Entries get their shared state, such as what is expanded and which one Tab reaches, through
 * SidebarContext. Drag support joins that context only after a mouse has moved over the
 * navigation.
 */
import { cn, Hint, IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useAtom } from 'jotai';
import { ChevronsLeft, ChevronsRight, Plus } from 'lucide-react';
import { useRef, useState, type FocusEvent, type KeyboardEvent, type PointerEvent } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useActionRegistry, useHotkeyLabel } from '../../../actions/registry.tsx';
import { experienceLevelAtom } from '../../../atoms/appearance.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useStoredState } from '../../../hooks/use-stored-state.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { focusNavigator, useZoneRef } from '../../../lib/focus/focus-zones.ts';
import type { ExperienceLevel } from '../../../lib/sidebar/experience-levels.ts';
import { getWalkOrder, stepThrough } from '../../../lib/sidebar/sidebar-items.ts';
import { KEYS } from '../../../lib/storage.ts';
import { toggled } from '../../../lib/toggled.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';
import { SidebarUpdateBanner } from '../banners/SidebarUpdateBanner.tsx';
import { ScreenBoundary } from '../screens/ScreenBoundary.tsx';
import { WorkspaceSwitcher } from '../workspaces/WorkspaceSwitcher.tsx';
import { ExperienceLevelSwitcher } from './ExperienceLevelSwitcher.tsx';
import { SidebarContext, type SidebarState } from './SidebarButton.tsx';
import { SidebarEntries, SidebarFoot } from './SidebarEntries.tsx';
import { NewChatMenu } from './SidebarMenu.tsx';
import { useSidebarItems } from './use-sidebar-items.tsx';

type Loaded = Pick<SidebarState, 'SortableStatuses'>;

/**
 * What dragging needs is loaded once a mouse comes near, and not with the window. It replaces the entries' elements, so
 * it takes over only while no button is down: between press and release it would swallow the click.
 */
function useSortableStatuses() {
  const [inUse, setInUse] = useState<Loaded>({});
  // Tracks the loading apart from what is shown: undefined before the request, an empty object
  // while it runs, and the component once it has arrived. It is a ref because these steps need no
  // render.
  const loaded = useRef<Loaded>(undefined);
  const onPointerMove = ({ pointerType, buttons, currentTarget }: PointerEvent) => {
    if (inUse.SortableStatuses || pointerType !== 'mouse' || buttons !== 0) return;
    const ready = loaded.current;
    // Reached when the component arrived during a press: the first move with all buttons up then
    // puts it in place. flushSync finishes the swap within this event, before a press can follow.
    if (ready?.SortableStatuses) flushSync(() => setInUse(ready));
    if (ready) return;
    // Set before the import, so that further moves during loading don't ask again. After a failed
    // import it stays, so the error is reported once and not for each move.
    loaded.current = {};
    import('./SortableStatusList.tsx').then(({ SortableStatusList }) => {
      const arrived = { SortableStatuses: SortableStatusList };
      loaded.current = arrived;
      // At once if possible: the next move may be the last before a click, which would wait for it.
      if (!currentTarget.matches(':active')) flushSync(() => setInUse(arrived));
    }, reportError);
  };
  return { ...inUse, onPointerMove };
}

const entryIdOf = (target: EventTarget): string | undefined => (target as HTMLElement).dataset.sidebarItem;

/** The sidebar is one stop for Tab, and the arrows walk it. Coming back, the focus returns to where it was. */
function useSidebarKeys(order: readonly string[]) {
  const [lastId, setLastId] = useState<string>();
  // Falls back to the first entry when the remembered one has left the walk order, since otherwise
  // Tab would have no entry to stop at. With the order a, b, c and b remembered, the stop is b;
  // once b is gone, it is a.
  const tabStopId = lastId !== undefined && order.includes(lastId) ? lastId : order[0];
  const focus = (id: string | undefined): void => {
    const entries = zoneRef.current?.querySelectorAll<HTMLElement>('[data-sidebar-item]') ?? [];
    takeFocus([...entries].find((entry) => entryIdOf(entry) === id));
  };
  const zoneRef = useZoneRef<HTMLElement>({ zoneId: 'sidebar', focusFirst: () => focus(tabStopId) });

  const onKeyDown = (event: KeyboardEvent) => {
    // React hands up the keys of an entry's menu as well.
    const id = entryIdOf(event.target);
    if (id === undefined || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = stepThrough(order, id, event.key);
    // With no next entry, the right arrow leaves for the navigator and the left arrow is merely
    // consumed. Other keys return before preventDefault and keep their normal effect.
    if (next !== undefined) focus(next);
    else if (event.key === 'ArrowRight') focusNavigator();
    else if (event.key !== 'ArrowLeft') return;
    event.preventDefault();
  };
  // Focus on something inside that is no entry keeps the remembered one.
  const onFocus = (event: FocusEvent) => setLastId(entryIdOf(event.target) ?? lastId);
  return { tabStopId, zoneProps: { ref: zoneRef, onKeyDown, onFocus } };
}

const CLOSED_AT_FIRST = ['nav:labels', 'nav:views', 'nav:sources'];

/**
 * Runs the registered app.newChat action, the one whose shortcut the hint shows. In the rail only
 * the icon is left, so the aria-label carries the name.
 */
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
  // The stored value may not be a list, which includes below needs.
  const closedIds = Array.isArray(storedIds) ? storedIds : CLOSED_AT_FIRST;
  // In the rail nothing counts as expanded, but the stored ids stay as they are and apply again
  // when it widens.
  const isExpanded = (id: string) => !isCollapsed && !closedIds.includes(id);
  const toggle = (id: string) => setClosedIds(toggled(closedIds, id));
  const { SortableStatuses, onPointerMove } = useSortableStatuses();
  const items = useSidebarItems(level, onNavigate);
  // Items from section:settings on go into the foot, outside the scrolling part: with it at index
  // 7 of 10, items 0 to 6 scroll and 7 to 9 stay below. In the rail, or without that item, -1
  // leaves them all in the scrolling part.
  const footAt = isCollapsed ? -1 : items.findIndex(({ id }) => id === 'section:settings');
  // Built from the items of both parts, so the arrows can pass from the scrolling part into the
  // foot.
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
  /**
   * Without it there is no button for switching between names and icons.
   */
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
            icon={isCollapsed ? <ChevronsRight /> : <ChevronsLeft />}
            label={t(isCollapsed ? 'sidebar.showNames' : 'sidebar.iconsOnly')}
            side="right"
            onClick={onToggleCollapsed}
          />
        )}
      </div>
    </div>
  );
}
