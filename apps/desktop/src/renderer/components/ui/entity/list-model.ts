import type { HTMLAttributes, ReactNode, Ref } from 'react';

export interface EntityListGroup<Item> {
  key: string;
  label: ReactNode;
  /** Empty while the group is collapsed: the caller leaves those rows out of keyboard and selection too. */
  items: readonly Item[];
  collapsible?: boolean;
  collapsedCount?: number;
  icon?: ReactNode;
  alwaysShowCount?: boolean;
  /** For names that the user gave. */
  plainCase?: boolean;
  /** Rows can be dropped on the group; `onDrop` gets this id. */
  dropId?: string;
  /** Drawn as a folder. */
  container?: boolean;
  countLabel?: string;
  headerMenu?: ReactNode;
}

export interface EntityListProps<Item> {
  items?: readonly Item[];
  groups?: readonly EntityListGroup<Item>[];
  /** In a grouped list `index` counts within the group. */
  renderItem: (item: Item, index: number, isFirstInGroup: boolean) => ReactNode;
  getKey: (item: Item) => string;
  /** The items of the one menu that all rows share. */
  renderMenu?: (item: Item) => ReactNode;
  /** Stays drawn out of view, so that it keeps the focus. */
  activeKey?: string;
  /** The list returns to its top when this changes. */
  scrollKey?: string;
  /** Names what it shows, so that Back and Forward find it scrolled as it was left. */
  placeId?: string;
  /** For very long lists whose rows hold no state: after a jump or in another view, a row may be given another item. */
  reusesRows?: boolean;
  /** Makes rows draggable onto the groups that have a `dropId`. */
  dragging?: { getLabel: (item: Item) => string; onDrop: (item: Item, dropId: string) => void };
  emptyState?: ReactNode;
  header?: ReactNode;
  footer?: ReactNode;
  containerRef?: Ref<HTMLDivElement>;
  containerProps?: HTMLAttributes<HTMLDivElement> & Record<`data-${string}`, string>;
  scrollAreaClassName?: string;
  className?: string;
  collapsedGroups?: ReadonlySet<string>;
  onToggleCollapse?: (groupKey: string) => void;
  onCollapseAll?: () => void;
  onExpandAll?: () => void;
}

/** Headers and rows in one sequence, of which only the part in view is drawn. */
export type Line<Item> =
  | { kind: 'header'; key: string; group: EntityListGroup<Item>; isCollapsed: boolean }
  | { kind: 'row'; key: string; group?: EntityListGroup<Item>; item: Item; index: number };

type Content<Item> = Pick<EntityListProps<Item>, 'items' | 'groups' | 'getKey' | 'collapsedGroups'>;

export function toLines<Item>({ items = [], groups = [], getKey, collapsedGroups }: Content<Item>): Line<Item>[] {
  const rowsOf = (members: readonly Item[], group?: EntityListGroup<Item>) =>
    members.map((item, index): Line<Item> => ({ kind: 'row', key: getKey(item), group, item, index }));
  if (groups.length === 0) return rowsOf(items);
  const parts = groups.map((group) => {
    const isCollapsed = Boolean(group.collapsible && collapsedGroups?.has(group.key));
    const header: Line<Item> = { kind: 'header', key: `group:${group.key}`, group, isCollapsed };
    return isCollapsed ? [header] : [header, ...rowsOf(group.items, group)];
  });
  // Faster than `flatMap`, which takes the rows one by one.
  return ([] as Line<Item>[]).concat(...parts);
}
