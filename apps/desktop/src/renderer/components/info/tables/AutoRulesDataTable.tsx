/*
 * Turns a tree of labels into a flat table of their automatic rules, one row for each rule. A row
 * carries its label along, since a rule alone does not tell whose it is. Columns and rows are
 * memoised and then handed to the expandable table, which takes care of drawing, searching and
 * enlarging.
 */
import { flattenLabels } from '@velto/shared/labels/tree';
import type { LabelConfig } from '@velto/shared/labels/types';
import type { TFunction } from 'i18next';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import type { ColumnDef } from '../../ui/lists/table-model.ts';
import { Info_Badge } from '../Info_Badge.tsx';
import { NO_VALUE, PatternBadge, remarkColumn, sortableHeader } from './cells.tsx';
import { ExpandableTable, type TableOptions } from './ExpandableTable.tsx';

interface AutoRuleRow {
  label: LabelConfig;
  rule: NonNullable<LabelConfig['autoRules']>[number];
}

/**
 * Absent or empty flags show as `gi`. The accessor and the cell both use this function, so that
 * the value searched is the one displayed.
 */
const flagsOf = ({ rule }: AutoRuleRow) => rule.flags || 'gi';

const columnsOf = (t: TFunction): ColumnDef<AutoRuleRow>[] => [
  {
    id: 'label',
    // The row holds a whole label, so the name has to be picked out for search and order; the cell
    // draws from `row.original` instead.
    accessorFn: ({ label }) => label.name,
    header: sortableHeader(t('table.label')),
    minSize: 100,
    cell: ({ row }) => (
      <div className="flex max-w-40 items-center gap-1.5">
        <LabelIcon label={row.original.label} size="md" />
        <span className="truncate">{row.original.label.name}</span>
      </div>
    ),
  },
  {
    id: 'pattern',
    accessorFn: ({ rule }) => rule.pattern,
    header: sortableHeader(t('table.pattern')),
    minSize: 120,
    cell: ({ row }) => <PatternBadge pattern={row.original.rule.pattern} maxWidth={200} tooltipFrom={25} />,
  },
  {
    id: 'flags',
    accessorFn: flagsOf,
    header: t('table.flags'),
    minSize: 50,
    cell: ({ row }) => <code className="text-muted text-sm">{flagsOf(row.original)}</code>,
  },
  {
    id: 'template',
    accessorFn: ({ rule }) => rule.valueTemplate ?? '',
    header: t('table.template'),
    minSize: 80,
    cell: ({ row }) => {
      const { valueTemplate } = row.original.rule;
      return valueTemplate ? (
        <Info_Badge color="muted" className="font-mono">
          {valueTemplate}
        </Info_Badge>
      ) : (
        NO_VALUE
      );
    },
  },
  remarkColumn(t('common.description'), ({ rule }) => rule.description),
];

export function AutoRulesDataTable({ data, ...options }: TableOptions & { data: LabelConfig[] }) {
  const { t } = useTranslation();
  const columns = useMemo(() => columnsOf(t), [t]);
  // Nested labels count too, as the tree is flattened first. One label with two rules and one with
  // none give 2 + 0 = 2 rows. The memo keeps the same array between drawings, as the table asks,
  // for as long as `data` itself stays the same.
  const rows = useMemo(
    () => flattenLabels(data).flatMap((label) => (label.autoRules ?? []).map((rule) => ({ label, rule }))),
    [data],
  );
  return (
    <ExpandableTable
      fullscreenTitle={t('settings.labels.autoApplyRules')}
      {...options}
      columns={columns}
      data={rows}
      emptyContent={t('settings.labels.noAutoApplyRules')}
      searchPlaceholder={t('table.searchRules')}
      subtitle={t('table.ruleCount', { count: rows.length })}
    />
  );
}
