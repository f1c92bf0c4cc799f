/*
 * Draws a small outlined button with a chevron at its right end, for menus and popovers to open
 * from.
 */
import { cn } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps } from 'react';

interface SelectButtonProps extends ComponentProps<'button'> {
  size?: 'md' | 'sm';
}

/** The compact trigger of a menu or popover that picks a value. */
export function SelectButton({ size = 'md', className, children, ...props }: SelectButtonProps) {
  // The caller's props are spread before the type, so the button stays a plain one and can't
  // submit a form around it.
  return (
    <button
      {...props}
      type="button"
      className={cn(
        'ring-line-strong hover:bg-fill-1 inline-flex max-w-full items-center gap-1.5 rounded-md pr-2 pl-2.5 ring-1 select-none ring-inset',
        'transition-colors duration-100 disabled:pointer-events-none disabled:opacity-50 [&>svg]:size-3.5 [&>svg]:shrink-0',
        size === 'md' ? 'h-[30px]' : 'h-[26px] text-sm',
        className,
      )}
    >
      {children}
      <ChevronDown className="text-faint ml-auto" />
    </button>
  );
}
