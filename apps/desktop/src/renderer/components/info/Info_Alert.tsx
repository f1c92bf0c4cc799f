/*
 * Draws a bordered notice whose tint is looked up by variant, with an optional icon beside its
 * content. The title and description parts hang on the exported component, so callers need a
 * single import.
 */
import { cn } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';

const TONES = {
  warning: 'bg-fill-1 border-line',
  error: 'bg-destructive/5 border-destructive/30',
  info: 'bg-info/5 border-info/30',
  success: 'bg-success/5 border-success/30',
};

export interface Info_AlertProps extends ComponentProps<'div'> {
  variant?: keyof typeof TONES;
  inline?: boolean;
  icon?: ReactNode;
}

/**
 * `className` is taken out of `props` before the spread: left in, it would replace the computed
 * classes instead of joining them.
 */
function Alert({ variant = 'warning', inline, icon, className, children, ...props }: Info_AlertProps) {
  return (
    <div
      className={cn('flex gap-2.5 rounded-lg border px-4', inline ? 'py-2' : 'py-3', TONES[variant], className)}
      {...props}
    >
      {icon && <span className="text-muted flex h-5 shrink-0 items-center [&>svg]:size-4">{icon}</span>}
      <div className="min-w-0 flex-1 wrap-anywhere">{children}</div>
    </div>
  );
}

const Title = ({ className, ...props }: ComponentProps<'span'>) => (
  <span className={cn('font-medium', className)} {...props} />
);

const Description = ({ className, ...props }: ComponentProps<'p'>) => (
  <p className={cn('text-muted mt-0.5', className)} {...props} />
);

export const Info_Alert = Object.assign(Alert, { Title, Description });
