/*
 * Lays out the top bar of a preview: the title with its badges takes the free width, then come the
 * actions, and the close button stands last. The bar keeps no state of its own and leaves closing
 * to the caller. Badges are small labels that take their colours from a table of variants.
 */
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { IconButton } from '../widgets/IconButton.tsx';

export const PREVIEW_BADGE_VARIANTS = {
  default: 'bg-fill-2 text-muted',
  success: 'bg-success/10 text-success-ink',
};

/**
 * Taken from the table's keys, so an entry added there is a variant here at once.
 */
export type PreviewBadgeVariant = keyof typeof PREVIEW_BADGE_VARIANTS;

export interface PreviewHeaderBadgeProps {
  label: string;
  variant?: PreviewBadgeVariant;
}

export function PreviewHeaderBadge({ label, variant = 'default' }: PreviewHeaderBadgeProps) {
  return (
    <span className={cn('shrink-0 rounded-sm px-1.5 py-0.5 text-xs font-medium', PREVIEW_BADGE_VARIANTS[variant])}>
      {label}
    </span>
  );
}

export interface PreviewHeaderProps {
  /** The title and its badges. */
  children: ReactNode;
  actions?: ReactNode;
  onClose: () => void;
}

export function PreviewHeader({ children, actions, onClose }: PreviewHeaderProps) {
  const { t } = useTranslation();
  return (
    <header className="border-line flex h-12 shrink-0 items-center gap-1 border-b pr-2.5 pl-5">
      <div className="flex min-w-0 flex-1 items-center gap-2.5">{children}</div>
      {actions}
      <IconButton icon={<X />} label={t('common.close')} tooltip={false} onClick={onClose} />
    </header>
  );
}
