/*
 * Wraps the native table elements in the app's look and passes their attributes through. Borders
 * are separate with no gap and are drawn by the cells, since collapsed ones would not travel with
 * a sticky head.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

interface TableProps extends ComponentProps<'table'> {
  /** For a header that sticks to a scrolling parent: the wrapper would be what it sticks to. */
  noWrapper?: boolean;
}

export function Table({ noWrapper, className, ...props }: TableProps) {
  const table = (
    <table className={cn('w-full caption-bottom border-separate border-spacing-0', className)} {...props} />
  );
  // Setting one overflow axis makes the wrapper a scroll container for both, hence the way around
  // it.
  return noWrapper ? table : <div className="w-full overflow-x-auto">{table}</div>;
}

export const TableHeader = (props: ComponentProps<'thead'>) => <thead {...props} />;

/**
 * The last row drops its lower line, which would double that of a frame or of the footer.
 */
export const TableBody = ({ className, ...props }: ComponentProps<'tbody'>) => (
  <tbody className={cn('[&>tr:last-child>td]:border-b-0', className)} {...props} />
);

export const TableFooter = ({ className, ...props }: ComponentProps<'tfoot'>) => (
  <tfoot className={cn('bg-fill-1 font-medium [&_td]:border-t [&_td]:border-b-0', className)} {...props} />
);

export const TableRow = ({ className, ...props }: ComponentProps<'tr'>) => (
  <tr className={cn('hover:bg-fill-1 data-[state=selected]:bg-fill-2', className)} {...props} />
);

/**
 * Shared by head and body, so that their columns line up. A cell with a checkbox gives up its
 * right padding and sits closer to the next column.
 */
const CELL = 'border-line border-b px-3 has-[[role=checkbox],[type=checkbox]]:pr-0';

/** Solid in every theme, since rows scroll under it. */
export const TableHead = ({ className, ...props }: ComponentProps<'th'>) => (
  <th
    className={cn(
      CELL,
      'bg-popover text-muted sticky top-0 z-10 h-8 text-left text-sm font-medium whitespace-nowrap',
      className,
    )}
    {...props}
  />
);

export const TableCell = ({ className, ...props }: ComponentProps<'td'>) => (
  <td className={cn(CELL, 'py-2', className)} {...props} />
);

export const TableCaption = ({ className, ...props }: ComponentProps<'caption'>) => (
  <caption className={cn('text-faint mt-3 text-sm', className)} {...props} />
);
