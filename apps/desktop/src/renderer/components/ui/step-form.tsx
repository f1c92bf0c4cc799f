/*
 * Provides the building blocks for one step of a guided flow. The layout stacks icon, heading,
 * content, actions and footer in a column and leaves out the parts that are not given. The back
 * and continue buttons are made to share the actions row, and the choice cards can serve as
 * content. Nothing here keeps state; the caller decides what a press does.
 */
import { cn, Spinner } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, type ButtonProps } from './button.tsx';

const ICON_COLORS = {
  primary: 'text-foreground',
  success: 'text-success-ink',
  error: 'text-destructive-ink',
  loading: 'text-foreground',
  none: '',
};

/**
 * Taken from the keys above, so a new colour there is a new variant here.
 */
export type StepIconVariant = keyof typeof ICON_COLORS;

interface StepPartProps {
  children: ReactNode;
  className?: string;
}

/**
 * The box is 64 px wide and sizes its direct children to 32 px, so an icon needs no size of its
 * own.
 */
export function StepIcon({ variant = 'primary', className, children }: StepPartProps & { variant?: StepIconVariant }) {
  return (
    <div
      className={cn(
        'step-icon bg-fill-2 grid size-16 shrink-0 place-items-center rounded-xl *:size-8',
        ICON_COLORS[variant],
        className,
      )}
    >
      {children}
    </div>
  );
}

interface StepHeaderProps {
  title: ReactNode;
  description?: ReactNode;
  centered?: boolean;
  className?: string;
}

/**
 * Centred unless told otherwise; the heading is an `h1`, which suits one step on the screen at a
 * time.
 */
export function StepHeader({ title, description, centered = true, className }: StepHeaderProps) {
  return (
    <header className={cn('flex w-full shrink-0 flex-col', centered && 'items-center text-center', className)}>
      <h1 className="step-title text-xl font-semibold tracking-[-0.015em] text-balance">{title}</h1>
      {description && <p className="step-description text-muted mt-2 max-w-96 text-pretty">{description}</p>}
    </header>
  );
}

export function StepActions({
  variant = 'stack',
  className,
  children,
}: StepPartProps & { variant?: 'stack' | 'flex' }) {
  // The stacked form puts each action on its own line, the other one sets them side by side and
  // wraps when space runs out. The layout below uses the second.
  const direction = variant === 'stack' ? 'flex-col' : 'flex-wrap justify-center';
  return <div className={cn('step-actions flex w-full shrink-0 gap-3', direction, className)}>{children}</div>;
}

interface StepFormLayoutProps extends Partial<StepPartProps> {
  icon?: ReactNode;
  /**
   * Has an effect with `icon` alone; `iconElement` brings its own look.
   */
  iconVariant?: StepIconVariant;
  /** Stands as it is, in place of `icon` and its box. */
  iconElement?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /**
   * Wrapped in the actions row when given, while the footer is placed without a wrapper.
   */
  actions?: ReactNode;
  /** A quiet way out, below the actions. */
  footer?: ReactNode;
  /** For content that scrolls: the step takes its parent's height, with `grow` at most 600 px of it. */
  fillHeight?: boolean;
  grow?: boolean;
  /** For a step whose content is a long list. */
  compact?: boolean;
}

/** The column that every step of the set-up stands in. */
export function StepFormLayout(props: StepFormLayoutProps) {
  const { icon, iconElement, children, actions, fillHeight, grow } = props;
  // `fillHeight` wins when both are set. With either one the content scrolls inside the column,
  // and `min-h-0` there lets it shrink below its own height, without which it would push the
  // actions down. With neither, the column grows with its content.
  const height = fillHeight ? 'h-full' : grow && 'h-full max-h-150';
  return (
    <div
      className={cn(
        'flex w-full max-w-md min-w-0 flex-col items-center',
        props.compact ? 'gap-3' : 'gap-6',
        height,
        props.className,
      )}
    >
      {iconElement ? (
        <div className="step-icon shrink-0">{iconElement}</div>
      ) : (
        icon && <StepIcon variant={props.iconVariant}>{icon}</StepIcon>
      )}
      <StepHeader title={props.title} description={props.description} />
      {children && <div className={cn('w-full', height && 'min-h-0 flex-1 overflow-y-auto')}>{children}</div>}
      {actions && <StepActions variant="flex">{actions}</StepActions>}
      {props.footer}
    </div>
  );
}

/**
 * The type is "button", so going back does not submit a form around it. The props come last and
 * can override that.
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
 * Loading also disables the button, so a second press cannot start the work again. Its `children`
 * give way to `loadingText`, or to the common loading text, until loading ends.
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
 * The button's own `title` is replaced: here it is required and drawn as text, not set as a
 * tooltip.
 */
interface ChoiceCardProps extends Omit<ComponentProps<'button'>, 'title'> {
  icon: ReactNode;
  title: string;
  description?: string;
  /** At the card's end. */
  mark?: ReactNode;
}

/**
 * The icon is hidden from screen readers, but `mark` is not. A long title is cut to one line,
 * while the description wraps.
 */
export function ChoiceCard({ icon, title, description, mark, className, ...props }: ChoiceCardProps) {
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
      {mark}
    </button>
  );
}
