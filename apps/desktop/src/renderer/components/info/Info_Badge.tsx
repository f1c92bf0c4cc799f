/*
 * Draws small tinted labels. The general badge takes its colour from a table; the status badge
 * maps a permission status to a colour and a translated word, then hands both to the general one.
 */
import { cn } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

const COLORS = {
  success: 'bg-success/8 text-success-ink ring-success/20',
  warning: 'bg-info/8 text-info-ink ring-info/20',
  destructive: 'bg-destructive/8 text-destructive-ink ring-destructive/20',
  default: 'bg-fill-2 text-muted ring-line',
  muted: 'text-muted ring-line-strong',
};

export type BadgeColor = keyof typeof COLORS;

export interface Info_BadgeProps extends ComponentProps<'span'> {
  color?: BadgeColor;
  icon?: ReactNode;
}

export function Info_Badge({ color = 'default', icon, className, children, ...props }: Info_BadgeProps) {
  return (
    <span
      className={cn(
        'inline-flex items-center gap-1 rounded-sm px-2 py-0.5 text-sm font-medium whitespace-nowrap ring-1 ring-inset [&>svg]:size-3',
        COLORS[color],
        className,
      )}
      {...props}
    >
      {icon}
      {children}
    </span>
  );
}

/**
 * `as const` keeps the colours as literal types, so that they fit `BadgeColor`; widened to
 * `string` they would not.
 */
const STATUSES = {
  allowed: { color: 'success', labelKey: 'table.statusAllowed' },
  blocked: { color: 'destructive', labelKey: 'table.statusBlocked' },
  'requires-permission': { color: 'warning', labelKey: 'table.statusAsk' },
} as const;

export interface Info_StatusBadgeProps extends Omit<Info_BadgeProps, 'children' | 'color'> {
  status?: keyof typeof STATUSES | null;
  label?: string;
}

export function Info_StatusBadge({ status, label, ...props }: Info_StatusBadgeProps) {
  const { t } = useTranslation();
  // A null or absent status reads as `allowed`. An explicit `label` replaces only the word:
  // `blocked` with a label of its own stays in the destructive colour.
  const { color, labelKey } = STATUSES[status ?? 'allowed'];
  return (
    <Info_Badge {...props} color={color}>
      {label ?? t(labelKey)}
    </Info_Badge>
  );
}
