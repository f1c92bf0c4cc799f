/*
 * A right click or a long press on a line opens one shared context menu. The capture handlers run
 * before those of the rows: `aim` finds the line by its `data-index` and remembers it, and the
 * next drawing fills the menu from it. Times kept in a ref tell whether a click still belongs to
 * the touch that opened the menu.
 */
import { useRef, useState, type ReactNode, type SyntheticEvent } from 'react';
import { ContextMenu } from '../context-menu.tsx';
import { GroupMenu } from './group-header.tsx';
import type { EntityListProps, Line } from './list-model.ts';

/** Lifting the finger after a long press must not open the row under the menu. */
const SUPPRESS_ACTIVATION_MS = 300;

function menuOf<Item>(line: Line<Item> | undefined, list: EntityListProps<Item>): ReactNode {
  if (!line) return null;
  if (line.kind === 'row') return list.renderMenu?.(line.item);
  const { group, isCollapsed } = line;
  const { onToggleCollapse, onCollapseAll, onExpandAll } = list;
  // A container shows its own menu or none; it does not fall back to the folding menu when
  // `headerMenu` is missing.
  if (group.container) return group.headerMenu;
  if (!group.collapsible || !onToggleCollapse) return null;
  return <GroupMenu {...{ isCollapsed, onCollapseAll, onExpandAll }} onToggle={() => onToggleCollapse(group.key)} />;
}

interface ListMenuProps<Item> {
  list: EntityListProps<Item>;
  lines: readonly Line<Item>[];
  children: ReactNode;
}

/** One menu for all rows and headers, filled for the one that it is opened on. */
export function ListMenu<Item>({ list, lines, children }: ListMenuProps<Item>) {
  const [aimed, setAimed] = useState<Line<Item>>();
  const [isOpen, setOpen] = useState(false);
  // The infinities mean that no finger is down and that no touch has opened the menu, so both
  // comparisons below fail until real times are set.
  const touch = useRef({ downAt: Infinity, openedAt: -Infinity });
  // While the menu is open its line is looked up anew by key, so that it acts on the present item;
  // a line that has left the list stays as it was aimed at.
  const current = (isOpen && lines.find(({ key }) => key === aimed?.key)) || aimed;

  const aim = (event: SyntheticEvent) => {
    if (event.type === 'touchstart') touch.current.downAt = performance.now();
    // The index is a string here, so "0" counts as true and the first line is found too.
    const index = (event.target as Element).closest('[data-index]')?.getAttribute('data-index');
    const line = index ? lines[Number(index)] : undefined;
    // A line without a menu stops the event on its way down, before it can open the menu with the
    // items of the line aimed at earlier.
    if (menuOf(line, list)) setAimed(line);
    else event.stopPropagation();
  };
  const swallowLift = (event: SyntheticEvent) => {
    if (performance.now() - touch.current.openedAt < SUPPRESS_ACTIVATION_MS) event.stopPropagation();
  };
  const endTouch = () => {
    touch.current.downAt = Infinity;
  };
  const followOpening = (open: boolean) => {
    setOpen(open);
    if (open && touch.current.downAt < Infinity) touch.current.openedAt = performance.now();
  };
  return (
    <ContextMenu menu={menuOf(current, list)} onOpenChange={followOpening}>
      <div
        onContextMenuCapture={aim}
        onTouchStartCapture={aim}
        onTouchEndCapture={endTouch}
        onMouseDownCapture={swallowLift}
        onClickCapture={swallowLift}
      >
        {children}
      </div>
    </ContextMenu>
  );
}
