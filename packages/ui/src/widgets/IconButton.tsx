/*
 * Draws a square button with only an icon, named by its label and, unless told otherwise, wrapped
 * in a hint that shows this label. Other props go to the button itself and come last, so a caller
 * can replace the defaults, such as its `type`.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../cn.ts';
import { Hint } from './Tooltip.tsx';

interface IconButtonProps extends ComponentProps<'button'> {
  /** Names the button for screen readers and, unless `tooltip` is false, for the pointer. */
  label: string;
  icon: ReactNode;
  /**
   * Shown in the hint only: it binds no key, and without a tooltip it appears nowhere.
   */
  hotkey?: string;
  tooltip?: boolean;
  /** Keeps the hover look, while what it opened is open. */
  isActive?: boolean;
  side?: 'top' | 'right' | 'bottom' | 'left';
}

export function IconButton({
  label,
  icon,
  hotkey,
  tooltip = true,
  isActive,
  side,
  className,
  children,
  ...props
}: IconButtonProps) {
  // `undefined` removes `data-active`. A `false` would be written out as text, and the styles ask
  // only whether the attribute is there.
  const button = (
    <button
      type="button"
      aria-label={label}
      data-active={isActive || undefined}
      className={cn(
        'text-faint hover:bg-fill-2 hover:text-foreground data-active:bg-fill-2 data-active:text-foreground',
        'inline-flex size-7 shrink-0 items-center justify-center rounded-sm transition-colors duration-100',
        'disabled:pointer-events-none disabled:opacity-35 [&>svg]:size-4',
        'pointer-coarse:min-h-9 pointer-coarse:min-w-9 pointer-coarse:[&>svg]:size-5',
        className,
      )}
      {...props}
    >
      {icon}
      {children}
    </button>
  );
  return tooltip ? (
    <Hint label={label} hotkey={hotkey} side={side}>
      {button}
    </Hint>
  ) : (
    button
  );
}
