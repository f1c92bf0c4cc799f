/*
 * Lays out the bar above the tasks: a project filter, a search field and a switch between three
 * views. It keeps none of these choices itself; values come in as properties and each change goes
 * out through a callback, so a control moves only once the parent passes the new value back.
 */
import {
  IconButton,
  PopupMenu,
  StyledDropdownMenuCheckboxItem,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { BoardView } from '../../atoms/board.ts';
import { toggled } from '../../lib/toggled.ts';
import { SettingsSegmentedControl } from '../settings/index.ts';
import { Input } from '../ui/input.tsx';
import { SelectButton } from '../ui/pickers/select-button.tsx';
import { ProjectTag } from './chips/chips.tsx';
import type { KanbanProject } from './types.ts';

interface ProjectFilterProps {
  projects: readonly KanbanProject[];
  /** Empty for all. */
  value: string[];
  /**
   * Gets the whole next selection, not the one id that changed; an empty list takes the filter
   * off.
   */
  onChange: (projectIds: string[]) => void;
}

function KanbanProjectFilter({ projects, value, onChange }: ProjectFilterProps) {
  const { t } = useTranslation();
  // Exactly one chosen project shows as its own tag on the button. If its id is not among
  // `projects`, this stays undefined and the button falls back to the label with the count of 1.
  const only = value.length === 1 ? projects.find(({ id }) => id === value[0]) : undefined;
  const label = value.length === 0 ? t('kanban.allProjects') : t('kanban.projectsSelected', { count: value.length });
  return (
    <PopupMenu
      trigger={<SelectButton className="max-w-56">{only ? <ProjectTag project={only} /> : label}</SelectButton>}
      align="start"
    >
      <StyledDropdownMenuItem disabled={value.length === 0} onClick={() => onChange([])}>
        {t('kanban.allProjects')}
      </StyledDropdownMenuItem>
      {projects.length > 0 && <StyledDropdownMenuSeparator />}
      {projects.map((project) => (
        <StyledDropdownMenuCheckboxItem
          key={project.id}
          checked={value.includes(project.id)}
          onCheckedChange={() => onChange(toggled(value, project.id))}
        >
          <ProjectTag project={project} />
        </StyledDropdownMenuCheckboxItem>
      ))}
    </PopupMenu>
  );
}

interface BoardToolbarProps {
  filter: ProjectFilterProps;
  search: string;
  onSearch: (text: string) => void;
  view: BoardView;
  onView: (view: BoardView) => void;
}

export function BoardToolbar({ filter, search, onSearch, view, onView }: BoardToolbarProps) {
  const { t } = useTranslation();
  // `as const` keeps the values as literals, which the control typed with `BoardView` needs; plain
  // strings would not fit.
  const views = [
    { value: 'board', label: t('kanban.board') },
    { value: 'list', label: t('kanban.list') },
    { value: 'table', label: t('kanban.table') },
  ] as const;
  // The browser's own cancel button of a search field is hidden by a class, since the labelled
  // `IconButton` does its work. That button shows for any text, even a single space, and the field
  // keeps room for it on the right.
  return (
    <div className="border-line flex flex-wrap items-center gap-2 border-b px-3 py-2">
      <KanbanProjectFilter {...filter} />
      <div className="relative mr-auto max-w-64 min-w-32 flex-1">
        <Input
          value={search}
          type="search"
          aria-label={t('common.search')}
          placeholder={t('common.search')}
          className="h-[30px] pr-8 [&::-webkit-search-cancel-button]:hidden"
          onChange={({ target }) => onSearch(target.value)}
        />
        {search && (
          <IconButton
            icon={<X />}
            label={t('common.clear')}
            className="absolute top-px right-px"
            onClick={() => onSearch('')}
          />
        )}
      </div>
      <SettingsSegmentedControl<BoardView>
        size="sm"
        ariaLabel={t('kanban.view')}
        options={views}
        value={view}
        onValueChange={onView}
      />
    </div>
  );
}
