/*
 * Shows tools in a table with their access, name and description. `columnsOf` turns the translator
 * into column definitions, and `ToolsDataTable` hands these with the caller's rows, loading and
 * error state to `Info_DataTable`, which does the rest.
 */
import type { TFunction } from 'i18next';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { Info_Badge, Info_StatusBadge } from '../Info_Badge.tsx';
import { Info_DataTable, type ColumnDef, type Info_DataTableProps } from '../Info_DataTable.tsx';
import { remarkColumn, sortableHeader } from './cells.tsx';

export type ToolPermission = 'allowed' | 'requires-permission';

export interface ToolRow {
  name: string;
  description: string;
  permission: ToolPermission;
}

const columnsOf = (t: TFunction): ColumnDef<ToolRow>[] => [
  {
    accessorKey: 'permission',
    header: sortableHeader(t('table.access')),
    minSize: 80,
    cell: ({ row }) => <Info_StatusBadge status={row.original.permission} />,
  },
  {
    accessorKey: 'name',
    header: sortableHeader(t('table.tool')),
    minSize: 100,
    cell: ({ row }) => <Info_Badge color="muted">{row.original.name}</Info_Badge>,
  },
  remarkColumn(t('common.description'), ({ description }) => description),
];

type ToolsDataTableProps = Pick<Info_DataTableProps<ToolRow>, 'data' | 'loading' | 'error' | 'maxHeight' | 'className'>;

export function ToolsDataTable({ maxHeight = 400, ...props }: ToolsDataTableProps) {
  const { t } = useTranslation();
  // `sortableHeader` returns a new component function at each call, so columns built in every
  // render would give React different headers each time. The memo keeps them until `t` changes, as
  // it does with the language.
  const columns = useMemo(() => columnsOf(t), [t]);
  return (
    <Info_DataTable {...props} columns={columns} maxHeight={maxHeight} emptyContent={t('table.noToolsAvailable')} />
  );
}
