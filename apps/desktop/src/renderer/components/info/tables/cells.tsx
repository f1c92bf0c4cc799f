import { Hint } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import type { Column, ColumnDef, RowData } from '../../ui/lists/table-model.ts';
import { toast } from '../../ui/toaster.tsx';
import { Info_Badge } from '../Info_Badge.tsx';
import { SortableHeader } from '../Info_DataTable.tsx';

export const NO_VALUE = <span className="text-ghost">—</span>;

export const sortableHeader = (title: string) =>
  function Header<Data extends RowData>({ column }: { column: Column<Data> }) {
    return <SortableHeader column={column} title={title} />;
  };

/** The last column: a remark on one line, in the width that the others leave. */
export function remarkColumn<Data extends RowData>(
  header: string,
  textOf: (row: Data) => string | null | undefined,
): ColumnDef<Data> {
  return {
    id: 'remark',
    header,
    accessorFn: (row) => textOf(row) ?? '',
    minSize: 120,
    meta: { fillWidth: true, truncate: true },
    cell: ({ row }) => {
      const text = textOf(row.original);
      return text ? (
        <span title={text} className="text-muted">
          {text}
        </span>
      ) : (
        NO_VALUE
      );
    },
  };
}

interface PatternBadgeProps {
  pattern: string;
  maxWidth: number;
  /** From this many characters on, the whole pattern shows in a tooltip. */
  tooltipFrom: number;
}

/** Copies its pattern on a click. */
export function PatternBadge({ pattern, maxWidth, tooltipFrom }: PatternBadgeProps) {
  const { t } = useTranslation();
  const copy = () =>
    navigator.clipboard.writeText(pattern).then(
      () => toast.success(t('toast.patternCopied')),
      () => toast.error(t('toast.failedToCopyPattern')),
    );
  const badge = (
    // Beside it the remark says the same in words, and needs the room in a narrow panel.
    <button
      type="button"
      className="flex rounded-sm select-none @min-md/panel:max-w-[26cqi]"
      onClick={() => void copy()}
    >
      <Info_Badge color="muted" className="hover:bg-fill-2 min-w-0 font-mono font-normal" style={{ maxWidth }}>
        <span className="truncate">{pattern}</span>
      </Info_Badge>
    </button>
  );
  return pattern.length < tooltipFrom ? (
    badge
  ) : (
    <Hint label={<code className="break-all">{pattern}</code>}>{badge}</Hint>
  );
}
