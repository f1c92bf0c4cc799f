/*
 * Draws groups of list items under tinted heads and leaves out groups without items. The list
 * looks into its children before drawing, so that it can show one notice when no group would
 * appear. Loading comes before an error, and an error before the empty text.
 */
import { cn } from '@velto/ui';
import { Children, isValidElement, type ReactNode } from 'react';
import { BlockNotice } from './BlockNotice.tsx';

const HEADERS = {
  success: 'bg-success/5 text-success-ink',
  info: 'bg-info/5 text-info-ink',
  warning: 'bg-info/5 text-info-ink',
  muted: 'bg-fill-1 text-muted',
};

export interface Info_GroupedListItemProps {
  children?: ReactNode;
  className?: string;
}

export interface Info_GroupedListGroupProps extends Info_GroupedListItemProps {
  label: string;
  variant: keyof typeof HEADERS;
  count?: number;
}

export interface Info_GroupedListProps extends Info_GroupedListItemProps {
  loading?: boolean;
  error?: string;
  empty?: string;
}

/**
 * `Children.toArray` drops null, undefined and booleans, so a group whose only child is a
 * condition that came out false counts as empty.
 */
const isEmpty = (children: ReactNode) => Children.toArray(children).length === 0;

const Item = ({ children, className }: Info_GroupedListItemProps) => (
  <li className={cn('px-4 py-2', className)}>{children}</li>
);

function Group({ label, variant, count, children, className }: Info_GroupedListGroupProps) {
  if (isEmpty(children)) return null;
  return (
    <div className={className}>
      <h4 className={cn('px-4 py-2 text-xs font-semibold tracking-wide uppercase', HEADERS[variant])}>
        {count === undefined ? label : `${label} (${count})`}
      </h4>
      <ul className="divide-line divide-y">{children}</ul>
    </div>
  );
}

/**
 * Compares the element's type, so groups have to be direct children of the list or sit in arrays;
 * one inside a fragment or another component is not found.
 */
const isFilledGroup = (child: ReactNode) =>
  isValidElement<Info_GroupedListGroupProps>(child) && child.type === Group && !isEmpty(child.props.children);

function List({ loading, error, empty, children, className }: Info_GroupedListProps) {
  const text = error || (Children.toArray(children).some(isFilledGroup) ? undefined : empty);
  if (loading || text) return <BlockNotice loading={loading} text={text} />;
  return <div className={cn('divide-line divide-y', className)}>{children}</div>;
}

export const Info_GroupedList = Object.assign(List, { Group, Item });
