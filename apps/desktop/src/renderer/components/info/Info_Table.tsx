/*
 * Draws label and value pairs as a description list. The table sets the label width once as a CSS
 * variable and each row reads it, so the values line up; a row therefore belongs inside the table.
 */
import { cn } from '@velto/ui';
import type { CSSProperties, ReactNode } from 'react';

export interface Info_TableProps {
  children: ReactNode;
  footer?: ReactNode;
  labelWidth?: number;
  className?: string;
}

export interface Info_TableRowProps {
  label: string;
  value?: ReactNode;
  children?: ReactNode;
  className?: string;
}

/**
 * `children` win over `value`, which shows only while they are null or undefined.
 */
function Row({ label, value, children, className }: Info_TableRowProps) {
  return (
    <div className={cn('flex gap-2 py-2.5', className)}>
      <dt className="text-muted w-(--label-width) shrink-0 wrap-anywhere">{label}</dt>
      <dd className="min-w-0 flex-1 wrap-anywhere">{children ?? value}</dd>
    </div>
  );
}

function Table({ children, footer, labelWidth = 120, className }: Info_TableProps) {
  return (
    <div className={className}>
      <dl className="divide-line divide-y px-4 py-1" style={{ '--label-width': `${labelWidth}px` } as CSSProperties}>
        {children}
      </dl>
      {footer}
    </div>
  );
}

export const Info_Table = Object.assign(Table, { Row });
