/*
 * Wraps the plain data table with what a panel needs around it: a search field, a height limit, an
 * action in the corner and the states without rows. Loading and errors are settled first, then an
 * empty list, and only then is the table drawn. The search text lives here and goes down to the
 * table as a filter.
 */
import { cn } from '@velto/ui';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ListSearchField } from '../entities/ListSearchField.tsx';
import { DataTable, type ColumnDef } from '../ui/lists/data-table.tsx';
import type { RowData } from '../ui/lists/table-model.ts';
import { BlockNotice } from './BlockNotice.tsx';

export { SortableHeader, type ColumnDef } from '../ui/lists/data-table.tsx';

export interface Info_DataTableProps<Data extends RowData> {
  /** Like `data`, the same list from one drawing to the next. */
  columns: ColumnDef<Data>[];
  data: Data[];
  searchable?: boolean | { placeholder?: string; column?: string };
  maxHeight?: number;
  loading?: boolean;
  error?: string;
  emptyContent?: ReactNode;
  /** Stays in the top right corner while the rows scroll. */
  floatingAction?: ReactNode;
  getSubRows?: (row: Data) => Data[] | undefined;
  className?: string;
}

export function Info_DataTable<Data extends RowData>(props: Info_DataTableProps<Data>) {
  const { columns, data, searchable, maxHeight, loading, error, emptyContent, floatingAction, getSubRows, className } =
    props;
  const { t } = useTranslation();
  // Set before the early returns, since hooks have to run in the same order on each render; so a
  // typed query also outlasts a spell of loading.
  const [query, setQuery] = useState('');
  if (loading || error) return <BlockNotice loading={loading} text={error} />;
  // Column heads over nothing would only push the text out of a narrow panel.
  if (data.length === 0 && emptyContent) return <div className="text-faint px-4 py-8 text-center">{emptyContent}</div>;
  const { placeholder = t('common.search'), column } = typeof searchable === 'object' ? searchable : {};
  // The action sits at the end of the search field if there is one, else it floats over the
  // corner.
  const hasSearch = Boolean(searchable) && data.length > 0;
  // With a `column` of `name` the query goes to that column as `filterValue`; without one it is
  // passed as `globalFilter`.
  const filter = column ? { filterColumn: column, filterValue: query } : { globalFilter: query };
  return (
    <div className={cn('group/block relative isolate flex flex-col', className)}>
      {hasSearch && (
        <ListSearchField
          value={query}
          onChange={setQuery}
          placeholder={placeholder}
          closeLabel={t('common.clear')}
          onClose={() => setQuery('')}
          trailing={floatingAction}
        />
      )}
      {!hasSearch && floatingAction && <div className="absolute top-0.5 right-1 z-20">{floatingAction}</div>}
      <div className="min-h-0 overflow-auto" style={{ maxHeight }}>
        <DataTable {...{ columns, data, getSubRows }} {...filter} noBorder noWrapper />
      </div>
    </div>
  );
}
