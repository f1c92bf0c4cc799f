/*
 * Draws the three menus above the task table: status filter, grouping and visible columns. It
 * holds no state itself. The filter goes back through onToggleStatus one id at a time, while
 * grouping and columns go back through onChange as patches of the layout, which the owner merges.
 */
import { MenuChoices, PopupMenu, StyledDropdownMenuCheckboxItem } from '@velto/ui';
import { Columns3, Group, ListFilter } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useStatusLabel, type SessionStatus } from '../../entities/statuses/session-status.tsx';
import { Button } from '../../ui/button.tsx';
import { COLUMN_IDS, TASK_COLUMNS, type LayoutProps } from './table-model.ts';

/**
 * In a narrow container the label is hidden from view but stays readable for screen readers, so
 * the icon button keeps its name.
 */
function ToolbarMenu({ icon, label, children }: { icon: ReactNode; label: string; children: ReactNode }) {
  return (
    <PopupMenu
      trigger={
        <Button variant="ghost" size="sm">
          {icon}
          <span className="@max-md:sr-only">{label}</span>
        </Button>
      }
      align="end"
    >
      {children}
    </PopupMenu>
  );
}

interface TableToolbarProps extends LayoutProps {
  statuses: readonly SessionStatus[];
  /** Empty for all. */
  shownStatusIds: ReadonlySet<string>;
  onToggleStatus: (statusId: string) => void;
}

export function TableToolbar({ layout, onChange, statuses, shownStatusIds, onToggleStatus }: TableToolbarProps) {
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  const { columnVisibility } = layout;
  // An empty set means no filter, so no number is added. With two statuses chosen the label ends
  // in " · 2".
  const filterCount = shownStatusIds.size > 0 ? ` · ${shownStatusIds.size}` : '';
  // Grouping is stored as a list, but this menu reads its first entry and writes at most one; the
  // empty choice becomes an empty list. A column counts as shown unless its entry is exactly
  // false, and the title is left out so that it cannot be hidden here. The visibility patch copies
  // the old record first, because a patch replaces the whole field.
  return (
    <div className="@container flex justify-end gap-1 px-2 py-1">
      <ToolbarMenu icon={<ListFilter />} label={t('sessionMenu.status') + filterCount}>
        {statuses.map((status) => (
          <StyledDropdownMenuCheckboxItem
            key={status.id}
            checked={shownStatusIds.has(status.id)}
            onCheckedChange={() => onToggleStatus(status.id)}
          >
            {labelOf(status)}
          </StyledDropdownMenuCheckboxItem>
        ))}
      </ToolbarMenu>
      <ToolbarMenu icon={<Group />} label={t('kanban.groupBy')}>
        <MenuChoices
          value={layout.grouping[0] ?? ''}
          choices={[
            { value: '', label: t('tasks.noneSelected') },
            ...COLUMN_IDS.filter((id) => TASK_COLUMNS[id].group).map((id) => ({
              value: id,
              label: t(TASK_COLUMNS[id].labelKey),
            })),
          ]}
          onChange={(id) => onChange({ grouping: id ? [id] : [] })}
        />
      </ToolbarMenu>
      <ToolbarMenu icon={<Columns3 />} label={t('kanban.columns')}>
        {COLUMN_IDS.filter((id) => id !== 'title').map((id) => (
          <StyledDropdownMenuCheckboxItem
            key={id}
            checked={columnVisibility[id] !== false}
            onCheckedChange={(isShown) => onChange({ columnVisibility: { ...columnVisibility, [id]: isShown } })}
          >
            {t(TASK_COLUMNS[id].labelKey)}
          </StyledDropdownMenuCheckboxItem>
        ))}
      </ToolbarMenu>
    </div>
  );
}
