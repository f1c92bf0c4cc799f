/*
 * Turns the list of sidebar items into rows: links become entries, which draw their own
 * sub-entries by recursion, and sections become headings, or thin rules in the rail. Whether an
 * entry is open is asked of the shared context by its id. The foot draws such items in a single
 * row and overrides the context for its part, to get icons alone.
 */
import { cn, LongList } from '@velto/ui';
import { useContext } from 'react';
import type { LinkItem, SidebarItem } from '../../../lib/sidebar/sidebar-items.ts';
import { AnimatedCollapsibleContent } from '../../ui/display/collapsible.tsx';
import { SidebarButton, SidebarContext } from './SidebarButton.tsx';

/** The entries of a list that opens come in one after another. */
const STAGGERED = cn(
  '*:transition-opacity *:delay-[calc(min(sibling-index(),8)*20ms)]',
  'in-data-starting-style:*:opacity-0',
);

const COLUMN = 'flex flex-col gap-px';

/**
 * The row height matches a nested button of h-7, 28px at the default root size, plus the 1px gap
 * of COLUMN. A change to either has to be made here too.
 */
const drawEntries = (links: LinkItem[]) => (
  <LongList rowHeight={29} className={COLUMN}>
    {links.map((link) => (
      <Entry key={link.id} link={link} isNested />
    ))}
  </LongList>
);

function SubEntries({ items }: { items: LinkItem[] }) {
  // Links with a sortId are drawn first, above a rule, and each group keeps its own order. Until
  // the sortable list is loaded, the same statuses appear as plain entries, so they can be clicked
  // but not dragged.
  const { SortableStatuses } = useContext(SidebarContext);
  const statuses = items.filter(({ sortId }) => sortId);
  const others = items.filter(({ sortId }) => !sortId);
  return (
    <>
      {statuses.length > 0 && (
        <>
          {SortableStatuses ? <SortableStatuses items={statuses} /> : drawEntries(statuses)}
          <hr aria-hidden className="border-line mx-2 my-1" />
        </>
      )}
      {drawEntries(others)}
    </>
  );
}

/**
 * The left margin puts the group's line under the middle of the icon above: 10px of padding plus
 * half of a 16px icon, less the 1px line, is 17px. A nested button has 8px of padding, hence 15px.
 */
function Entry({ link, isNested }: { link: LinkItem; isNested?: boolean }) {
  const { isExpanded } = useContext(SidebarContext);
  return (
    <div>
      <SidebarButton link={link} isNested={isNested} />
      {link.items && link.items.length > 0 && (
        <AnimatedCollapsibleContent isOpen={isExpanded(link.id)} className="py-0.5">
          <div
            role="group"
            aria-label={link.title}
            className={cn(COLUMN, 'border-line border-l pl-1', isNested ? 'ml-[15px]' : 'ml-[17px]', STAGGERED)}
          >
            <SubEntries items={link.items} />
          </div>
        </AnimatedCollapsibleContent>
      )}
    </div>
  );
}

export function SidebarEntries({ items }: { items: readonly SidebarItem[] }) {
  const { isCollapsed } = useContext(SidebarContext);
  return items.map((item) => {
    if (item.type === 'link') return <Entry key={item.id} link={item} />;
    // A rule that comes first has nothing above it to set apart, so it is hidden.
    if (isCollapsed) return <hr key={item.id} aria-hidden className="border-line mx-1.5 my-1.5 first:hidden" />;
    return (
      <h2 key={item.id} className="text-faint px-2.5 pt-3 pb-1 text-xs font-medium select-none first:pt-0">
        {item.title}
      </h2>
    );
  });
}

/** A section as one row of icons that stays in view, however long the list above it grows. */
export function SidebarFoot({ items }: { items: readonly SidebarItem[] }) {
  // The rest of the context is passed on as it is, so the tab stop still works here. Links are
  // drawn as bare buttons and not as entries, which leaves out their sub-entries.
  const sidebar = useContext(SidebarContext);
  return (
    <div className="border-line flex shrink-0 items-center gap-px border-t pt-1.5 [&_button]:px-2">
      <SidebarContext value={{ ...sidebar, isCollapsed: true }}>
        {items.map((item) =>
          item.type === 'link' ? (
            <SidebarButton key={item.id} link={item} />
          ) : (
            <h2 key={item.id} className="text-faint min-w-0 flex-1 truncate pl-2.5 text-xs font-medium select-none">
              {item.title}
            </h2>
          ),
        )}
      </SidebarContext>
    </div>
  );
}
