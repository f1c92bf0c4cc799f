/*
 * Shows labels as a tree table in which a row with children can be opened. The nesting comes from
 * a single function that both the table and the icon column ask, so the two agree on which labels
 * are parents. The name column draws the indent and the toggle itself from the row's state.
 */
import { flattenLabels } from '@velto/shared/labels/tree';
import type { LabelConfig } from '@velto/shared/labels/types';
import { cn } from '@velto/ui';
import type { TFunction } from 'i18next';
import { ChevronRight } from 'lucide-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import type { ColumnDef, Row } from '../../ui/lists/table-model.ts';
import { Info_Badge } from '../Info_Badge.tsx';
import { NO_VALUE, sortableHeader } from './cells.tsx';
import { ExpandableTable, type TableOptions } from './ExpandableTable.tsx';

/**
 * An empty `children` array becomes undefined, so that a label without children is not taken for
 * one that can be opened.
 */
const childrenOf = ({ children }: LabelConfig) => (children?.length ? children : undefined);

function nameCell(row: Row<LabelConfig>) {
  const { name } = row.original;
  // The indent grows by 16 pixels a level: depth 0 gives 0, depth 2 gives 32. A row that cannot
  // open gets an empty span as wide as the button, so that names on one level line up.
  return (
    <div className="flex items-center gap-1" style={{ paddingLeft: row.depth * 16 }}>
      {row.getCanExpand() ? (
        <button
          type="button"
          aria-label={name}
          aria-expanded={row.getIsExpanded()}
          className="text-faint hover:bg-fill-2 grid size-5 shrink-0 place-items-center rounded-sm"
          onClick={() => row.toggleExpanded()}
        >
          <ChevronRight
            className={cn('size-3.5 transition-transform duration-150', row.getIsExpanded() && 'rotate-90')}
          />
        </button>
      ) : (
        <span className="w-5 shrink-0" />
      )}
      <span className="truncate">{name}</span>
    </div>
  );
}

const columnsOf = (t: TFunction): ColumnDef<LabelConfig>[] => [
  {
    id: 'color',
    header: t('common.color'),
    minSize: 60,
    maxSize: 60,
    cell: ({ row }) => <LabelIcon label={row.original} size="lg" hasChildren={Boolean(childrenOf(row.original))} />,
  },
  {
    accessorKey: 'name',
    header: sortableHeader(t('common.name')),
    meta: { fillWidth: true, truncate: true },
    cell: ({ row }) => nameCell(row),
  },
  {
    id: 'valueType',
    // The search and the order go by the word that is shown.
    accessorFn: ({ valueType }) => valueType && t(`sidebar.labelValueType.${valueType}`),
    header: sortableHeader(t('common.type')),
    minSize: 90,
    cell: ({
      row: {
        original: { valueType },
      },
    }) =>
      valueType ? (
        <Info_Badge color="muted" className="capitalize">
          {t(`sidebar.labelValueType.${valueType}`)}
        </Info_Badge>
      ) : (
        NO_VALUE
      ),
  },
];

export function LabelsDataTable({ data, ...options }: TableOptions & { data: LabelConfig[] }) {
  const { t } = useTranslation();
  // Depends on `t` alone, so the columns change with the language and not with the data.
  const columns = useMemo(() => columnsOf(t), [t]);
  // The subtitle counts the flattened tree, as `data.length` would leave out nested labels. A
  // `fullscreenTitle` in `options` wins over the default, because it is spread later.
  return (
    <ExpandableTable
      fullscreenTitle={t('sidebar.labels')}
      {...options}
      columns={columns}
      data={data}
      getSubRows={childrenOf}
      emptyContent={t('table.noLabelsConfigured')}
      searchPlaceholder={t('table.searchLabels')}
      subtitle={t('table.labelCount', { count: flattenLabels(data).length })}
    />
  );
}
