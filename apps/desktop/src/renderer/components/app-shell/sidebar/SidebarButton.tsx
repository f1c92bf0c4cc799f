/*
 * Draws one sidebar entry as a button, with a chevron to fold its sub-entries if it has some and a
 * context menu around the row if it has one. The state that entries share (narrow rail, open
 * entries, tab stop) comes through a context, so nested entries need no props for it. A click on
 * the button runs the entry's own handler, while a click on the chevron only passes the entry's id
 * to toggle.
 */
import { cn, Hint } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { createContext, useContext, type ComponentType } from 'react';
import { useTranslation } from 'react-i18next';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';
import { ContextMenu } from '../../ui/context-menu.tsx';

export interface SidebarState {
  /** Icons alone, in a narrow rail. */
  isCollapsed: boolean;
  /** Absent until it is loaded. */
  SortableStatuses?: ComponentType<{ items: readonly LinkItem[] }>;
  /** The one entry that Tab stops at. */
  tabStopId: string | undefined;
  isExpanded: (id: string) => boolean;
  toggle: (id: string) => void;
}

/**
 * Without a provider the entries draw wide and open, none is a tab stop, and toggling does
 * nothing.
 */
export const SidebarContext = createContext<SidebarState>({
  isCollapsed: false,
  tabStopId: undefined,
  isExpanded: () => true,
  toggle: () => undefined,
});

/**
 * Stands beside the entry's button and not inside it, as HTML allows no button within a button.
 * Both get tab index 0 at the tab stop, so Tab goes from the entry to its chevron.
 */
function Chevron({ link }: { link: LinkItem }) {
  const { t } = useTranslation();
  const { tabStopId, isExpanded, toggle } = useContext(SidebarContext);
  const isOpen = isExpanded(link.id);
  return (
    <button
      type="button"
      data-no-dnd="true"
      aria-expanded={isOpen}
      aria-label={t('sidebar.entriesOf', { name: link.title })}
      tabIndex={tabStopId === link.id ? 0 : -1}
      className="text-ghost hover:text-foreground absolute inset-y-0 right-0 flex w-7 items-center justify-center rounded-md -outline-offset-2 pointer-coarse:w-10"
      onClick={() => toggle(link.id)}
    >
      <ChevronRight className={cn('size-3.5 transition-transform duration-200', isOpen && 'rotate-90')} />
    </button>
  );
}

export function SidebarButton({ link, isNested }: { link: LinkItem; isNested?: boolean }) {
  const { id, title, icon, count, isActive, afterTitle, menu } = link;
  const { isCollapsed, tabStopId } = useContext(SidebarContext);
  // An empty list of items counts as none. The same flag pads the button on the right, or the
  // title and count would run under the chevron, which is placed absolutely.
  const hasChevron = Boolean(link.items?.length) && !isCollapsed;
  // The rail draws no title, so there the aria-label has to name the button. A count of 0 draws
  // nothing: the ternary turns it into null, where a plain && would print the 0.
  const button = (
    <button
      type="button"
      data-sidebar-item={id}
      aria-current={isActive ? 'page' : undefined}
      aria-label={isCollapsed ? title : undefined}
      tabIndex={tabStopId === id ? 0 : -1}
      className={cn(
        'group flex w-full items-center gap-2 rounded-md px-2.5 text-left -outline-offset-2 pointer-coarse:h-11',
        isNested ? 'h-7 pl-2' : 'h-8 font-medium',
        isActive ? 'bg-fill-3' : 'text-muted hover:bg-fill-2',
        hasChevron && 'pr-7 pointer-coarse:pr-10',
      )}
      onClick={link.onClick}
    >
      <span className="flex size-4 shrink-0 items-center justify-center [&>.lucide]:size-4 [&>.lucide]:stroke-[1.75]">
        {icon}
      </span>
      {!isCollapsed && (
        <>
          <span className="min-w-0 flex-1 truncate">{title}</span>
          {afterTitle && (
            <span data-touch-reveal className="text-faint flex opacity-0 group-hover:opacity-100">
              {afterTitle}
            </span>
          )}
          {count ? <span className="text-faint tabular text-sm font-normal">{count}</span> : null}
        </>
      )}
    </button>
  );
  const row = (
    <div className="relative rounded-md select-none data-popup-open:bg-fill-2">
      {isCollapsed ? (
        <Hint label={title} side="right">
          {button}
        </Hint>
      ) : (
        button
      )}
      {hasChevron && <Chevron link={link} />}
    </div>
  );
  // The menu wraps the whole row, so it opens from the chevron too.
  return menu ? <ContextMenu menu={menu}>{row}</ContextMenu> : row;
}
