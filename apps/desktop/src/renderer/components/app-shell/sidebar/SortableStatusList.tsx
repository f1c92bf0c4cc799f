/*
 * Draws the statuses as a list to drag and shows a new order at once, while the call that stores
 * it is still under way. The stored order comes in with the items. A drop is kept in local state
 * beside the order it was made over, and wins until that order changes or the call fails.
 */
import { useState } from 'react';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { SortableList } from '../../ui/sortable/sortable-list.tsx';
import { SidebarButton } from './SidebarButton.tsx';

/**
 * A link without a sortId becomes an empty array, which flatMap drops.
 */
const idsOf = (links: readonly LinkItem[]): string[] => links.flatMap(({ sortId }) => sortId ?? []);

/** The statuses, put in order by dragging. */
export function SortableStatusList({ items }: { items: readonly LinkItem[] }) {
  const { activeWorkspaceId } = useAppShellContext();
  const stored = idsOf(items).join();
  // Holds from the drop until the server's list changes, or the entry would jump back for a moment.
  const [dropped, setDropped] = useState<{ over: string; ids: string[] }>();
  // Set while rendering and not in an effect, so React renders again before the outdated order can
  // be painted.
  if (dropped && dropped.over !== stored) setDropped(undefined);
  // With nothing dropped each place is 0, and the stable sort leaves the items in their stored
  // order.
  const placeOf = ({ sortId = '' }: LinkItem) => dropped?.ids.indexOf(sortId) ?? 0;
  const reorder = (links: LinkItem[]) => {
    setDropped({ over: stored, ids: idsOf(links) });
    desktopApi()
      .reorderStatuses(activeWorkspaceId, idsOf(links))
      .catch((error) => {
        setDropped(undefined);
        showFailure(error);
      });
  };
  return (
    <SortableList
      className="flex flex-col gap-px *:rounded-md *:-outline-offset-2"
      items={items.toSorted((a, b) => placeOf(a) - placeOf(b))}
      renderItem={(link) => <SidebarButton link={link} isNested />}
      onReorder={reorder}
    />
  );
}
