/*
 * Turns items or groups into one array of lines and hands it to the component that draws them, or
 * shows the empty state if there are no lines.
 */
import { cn } from '@velto/ui';
import { lazy, Suspense, useMemo } from 'react';
import { ListLines } from './list-lines.tsx';
import { toLines, type EntityListProps } from './list-model.ts';

export type { EntityListGroup, EntityListProps } from './list-model.ts';

/**
 * Loaded once a list has `dragging`. The cast gives back the generic signature, which `lazy`
 * loses.
 */
const DraggableLines = lazy(() => import('../sortable/draggable-lines.tsx')) as typeof ListLines;

/** The list of a navigator: flat or in groups, of any length. Keep `items`, `groups` and `getKey` stable. */
export function EntityList<Item>(props: EntityListProps<Item>) {
  const { items, groups, getKey, collapsedGroups, emptyState, footer } = props;
  // A `getKey` written inline would be new at each rendering and have all lines built again.
  const lines = useMemo(
    () => toLines({ items, groups, getKey, collapsedGroups }),
    [items, groups, getKey, collapsedGroups],
  );
  const Lines = props.dragging ? DraggableLines : ListLines;
  return (
    <div className={cn('flex min-h-0 flex-1 flex-col', props.className)}>
      {props.header}
      {lines.length === 0 && emptyState ? (
        <div className={cn('min-h-0 flex-1', footer ? 'overflow-y-auto' : 'flex flex-col')}>
          {emptyState}
          {footer}
        </div>
      ) : (
        <Suspense>
          <Lines list={props} lines={lines} />
        </Suspense>
      )}
    </div>
  );
}
