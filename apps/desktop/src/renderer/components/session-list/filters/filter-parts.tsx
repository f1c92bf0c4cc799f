/*
 * Supplies the small pieces the list filter's UI is built from: the button that opens it, the
 * badge for an entry's mode, and the content of a choice's row. They hold no state; what they draw
 * comes in as props built from the filtering and grouping hooks, and changes go back through the
 * callbacks in those objects.
 */
import { cn, IconButton } from '@velto/ui';
import { Check, ListFilter, X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import type { FilterMode } from '../../../lib/sessions/session-filter.ts';
import { NestedName } from '../../entities/labels/NestedName.tsx';
import type { Grouping } from './grouping.tsx';
import type { FilterChoice, Filtering } from './use-list-filters.tsx';

export interface FilterControlProps {
  filtering: Filtering;
  grouping: Grouping;
}

/**
 * The caller's props are spread first, so the icon, label, side and class set here win over
 * anything passed under the same names.
 */
export function FilterButton({ isFiltering, ...button }: { isFiltering: boolean } & ComponentProps<'button'>) {
  const { t } = useTranslation();
  return (
    <IconButton
      {...button}
      icon={<ListFilter />}
      label={t(isFiltering ? 'filter.isOn' : 'sidebar.filterChats')}
      side="bottom"
      className={cn(isFiltering && 'bg-accent/12 text-accent-ink')}
    />
  );
}

export function FilterModeBadge({ mode, className }: { mode: FilterMode; className?: string }) {
  const { t } = useTranslation();
  const isExcluded = mode === 'exclude';
  const Mark = isExcluded ? X : Check;
  return (
    <span
      role="img"
      aria-label={t(isExcluded ? 'filter.exclude' : 'filter.include')}
      className={cn(
        'grid size-5 place-items-center rounded-sm',
        isExcluded ? 'bg-destructive/12 text-destructive-ink' : 'bg-fill-3',
        className,
      )}
    >
      <Mark className="size-3" />
    </span>
  );
}

/**
 * With showsPath, parents Work and Client become the path "Work / Client / " in front of the name.
 * The trailing check marks a choice the view itself filters by, which has no mode to show.
 */
export function ChoiceName({ choice, showsPath }: { choice: FilterChoice; showsPath?: boolean }) {
  return (
    <>
      {choice.icon}
      <span className="min-w-0 flex-1 text-left">
        <NestedName path={showsPath && choice.parents.map((name) => `${name} / `).join('')} name={choice.name} />
      </span>
      {choice.isPinned && <Check className="size-3.5" />}
    </>
  );
}
