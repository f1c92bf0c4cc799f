/*
 * Draws one table in place and the same table again in an overlay that a button opens. Both copies
 * get the same columns, rows and search settings from one object, but each keeps its own search
 * text, as that state lives in the inner table.
 */
import { DataTableOverlay } from '@velto/ui';
import { useState } from 'react';
import type { RowData } from '../../ui/lists/table-model.ts';
import { FullscreenButton } from '../FullscreenButton.tsx';
import { Info_DataTable, type Info_DataTableProps } from '../Info_DataTable.tsx';

/** What the callers of the specialised tables decide. */
export interface TableOptions {
  searchable?: boolean;
  maxHeight?: number;
  fullscreen?: boolean;
  fullscreenTitle?: string;
  className?: string;
}

interface ExpandableTableProps<Data extends RowData>
  extends TableOptions, Pick<Info_DataTableProps<Data>, 'columns' | 'data' | 'emptyContent' | 'getSubRows'> {
  searchPlaceholder: string;
  subtitle: string;
}

/** A table that can also be opened over the whole window. */
export function ExpandableTable<Data extends RowData>(props: ExpandableTableProps<Data>) {
  const {
    searchable,
    searchPlaceholder,
    maxHeight = 400,
    fullscreen,
    fullscreenTitle,
    subtitle,
    className,
    ...rest
  } = props;
  const [isOpen, setOpen] = useState(false);
  // Stays false or undefined when search is off, and then no placeholder is passed.
  const table = { ...rest, searchable: searchable && { placeholder: searchPlaceholder } };
  // The height limit, the button and the caller's `className` go to the copy in place; the one in
  // the overlay fills the height it is given.
  return (
    <>
      <Info_DataTable
        {...table}
        maxHeight={maxHeight}
        className={className}
        floatingAction={fullscreen && <FullscreenButton onClick={() => setOpen(true)} />}
      />
      <DataTableOverlay isOpen={isOpen} onClose={() => setOpen(false)} title={fullscreenTitle} subtitle={subtitle}>
        <Info_DataTable {...table} className="h-full" />
      </DataTableOverlay>
    </>
  );
}
