/*
 * Draws the heading of a list's group, as a folder, a plain label or a button that folds, and the
 * entries of a group's menu. No folding state is held here: it comes in as `isCollapsed`, and
 * clicks go out through the callbacks.
 */
import { cn, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { EntityListGroup } from './list-model.ts';

interface GroupHeaderProps {
  /**
   * The items may be of any type, since only their number is read.
   */
  group: EntityListGroup<unknown>;
  isCollapsed: boolean;
  onToggle?: () => void;
}

const HEADING = 'text-faint flex h-8 w-full items-center gap-1.5 px-4.5 pt-2 text-xs font-medium outline-offset-[-2px]';
const UPPER_CASE = 'tracking-wide uppercase';

const Chevron = ({ isCollapsed }: { isCollapsed: boolean }) => (
  <ChevronRight className={cn('size-3 shrink-0 transition-transform', !isCollapsed && 'rotate-90')} />
);

function FolderGroupHeader({ group, isCollapsed, onToggle }: GroupHeaderProps) {
  // A collapsed group may come without its items and with only their count, so both must be
  // missing. No items and a `collapsedCount` of 3 still give a button; no items and no count give
  // a plain `div` that cannot be focused or folded.
  const isEmpty = group.items.length === 0 && !group.collapsedCount;
  const Header = isEmpty ? 'div' : 'button';
  return (
    <div className="px-2 py-0.5">
      <Header
        {...(!isEmpty && { 'aria-expanded': !isCollapsed, onClick: onToggle })}
        className={cn(
          'bg-fill-1 text-muted flex h-7 w-full items-center gap-2 rounded-md px-2.5',
          !isEmpty && 'hover:bg-fill-2',
        )}
      >
        {group.icon}
        <span className="text-foreground flex-1 truncate text-left font-medium">{group.label}</span>
        <span className="text-faint tabular text-sm">{group.countLabel}</span>
        {!isEmpty && <Chevron isCollapsed={isCollapsed} />}
      </Header>
    </div>
  );
}

export function GroupHeader(props: GroupHeaderProps) {
  const { group, isCollapsed, onToggle } = props;
  // Comes first, so a folder folds whatever its `collapsible` says.
  if (group.container) return <FolderGroupHeader {...props} />;
  // A collapsible group without a handler also ends here, as a button that does nothing would
  // mislead. `plainCase` has no effect on this form.
  if (!group.collapsible || !onToggle) return <div className={cn(HEADING, UPPER_CASE)}>{group.label}</div>;
  // While collapsed, `items` is not consulted: an empty `items` with a `collapsedCount` of 12
  // shows 12. An open group shows its number only with `alwaysShowCount`.
  const count = isCollapsed ? (group.collapsedCount ?? 0) : group.items.length;
  return (
    <button type="button" aria-expanded={!isCollapsed} className={cn(HEADING, 'hover:text-muted')} onClick={onToggle}>
      <Chevron isCollapsed={isCollapsed} />
      {group.icon}
      <span className={cn('truncate', !group.plainCase && UPPER_CASE)}>{group.label}</span>
      {(isCollapsed || group.alwaysShowCount) && <span className="tabular shrink-0"> · {count}</span>}
    </button>
  );
}

interface GroupMenuProps extends Omit<GroupHeaderProps, 'group'> {
  onCollapseAll?: () => void;
  onExpandAll?: () => void;
}

/**
 * The same `onToggle` serves both directions; `isCollapsed` changes only the wording of the first
 * entry.
 */
export function GroupMenu({ isCollapsed, onToggle, onCollapseAll, onExpandAll }: GroupMenuProps) {
  const { t } = useTranslation();
  return (
    <>
      <StyledDropdownMenuItem onClick={onToggle}>
        {t(isCollapsed ? 'list.expand' : 'list.collapse')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuItem onClick={onCollapseAll}>{t('list.collapseAll')}</StyledDropdownMenuItem>
      <StyledDropdownMenuItem onClick={onExpandAll}>{t('list.expandAll')}</StyledDropdownMenuItem>
    </>
  );
}
