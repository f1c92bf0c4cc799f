/*
 * Building blocks that give the steps of the set-up their common look. The layout stacks icon,
 * header, content, actions and footer in one centred column and leaves out the wrapper of an empty
 * slot, so no gap remains for it. The buttons and the card spread the caller's remaining props
 * last, so these can override the defaults set here, while class names are merged through cn.
 */
import { cn, Spinner } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, type ButtonProps } from '../../ui/button.tsx';

export function StepHeader({ title, description }: { title: ReactNode; description?: ReactNode }) {
  return (
    <header className="flex w-full flex-col items-center text-center">
      <h1 className="step-title text-xl font-semibold tracking-[-0.015em] text-balance">{title}</h1>
      {description && <p className="step-description text-muted mt-2 max-w-96 text-pretty">{description}</p>}
    </header>
  );
}

interface StepFormLayoutProps {
  iconElement?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  children?: ReactNode;
  actions?: ReactNode;
  /** A quiet way out, below the actions. */
  footer?: ReactNode;
  /** For a step whose content is a long list. */
  compact?: boolean;
}

/** The column that every step of the set-up stands in. */
export function StepFormLayout({ iconElement, children, actions, footer, compact, ...header }: StepFormLayoutProps) {
  // The rest object holds the props not picked out by name, title and description, and goes to
  // StepHeader whole.
  return (
    <div className={cn('flex w-full max-w-md min-w-0 flex-col items-center', compact ? 'gap-3' : 'gap-6')}>
      {iconElement && <div className="step-icon">{iconElement}</div>}
      <StepHeader {...header} />
      {children && <div className="w-full">{children}</div>}
      {actions && <div className="step-actions flex w-full flex-wrap justify-center gap-3">{actions}</div>}
      {footer}
    </div>
  );
}

/**
 * The type is button so that a click inside a form goes back without submitting it. The variant is
 * fixed here and so taken out of the props.
 */
export function BackButton({ children, className, ...props }: Omit<ButtonProps, 'variant'>) {
  const { t } = useTranslation();
  return (
    <Button type="button" variant="secondary" size="lg" className={cn('max-w-80 flex-1', className)} {...props}>
      {children ?? t('common.back')}
    </Button>
  );
}

export interface ContinueButtonProps extends ButtonProps {
  loading?: boolean;
  loadingText?: string;
}

/**
 * While loading, the button is disabled whatever the disabled prop says, and loadingText takes the
 * place of the children. A form prop passes through to Button, which is how a step submits a form
 * that the button stands outside of.
 */
export function ContinueButton({ loading, loadingText, disabled, children, className, ...props }: ContinueButtonProps) {
  const { t } = useTranslation();
  return (
    <Button size="lg" disabled={disabled || loading} className={cn('max-w-80 flex-1', className)} {...props}>
      {loading && <Spinner />}
      {loading ? (loadingText ?? t('common.loading')) : (children ?? t('common.continue'))}
    </Button>
  );
}

/**
 * The native title, a plain tooltip text, is taken out so that title can be the required heading
 * of the card.
 */
interface ChoiceCardProps extends Omit<ComponentProps<'button'>, 'title'> {
  icon: ReactNode;
  title: string;
  description?: string;
}

export function ChoiceCard({ icon, title, description, className, ...props }: ChoiceCardProps) {
  return (
    <button
      type="button"
      className={cn(
        'bg-paper ring-line hover:bg-fill-1 flex w-full items-center gap-3 rounded-lg px-3 py-1.5 text-left ring-1 ring-inset',
        className,
      )}
      {...props}
    >
      <span aria-hidden className="bg-fill-2 grid size-8 shrink-0 place-items-center rounded-md [&>svg]:size-4">
        {icon}
      </span>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate font-semibold">{title}</span>
        {description && <span className="text-faint text-sm text-pretty">{description}</span>}
      </span>
    </button>
  );
}
