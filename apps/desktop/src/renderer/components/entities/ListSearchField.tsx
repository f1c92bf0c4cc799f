/*
 * Draws a search input with an icon, an optional button to clear it and room for more at its end.
 * It holds no text itself: the caller owns the value and gets each change as a plain string.
 */
import { IconButton } from '@velto/ui';
import { Search, X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';

interface ListSearchFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  value: string;
  onChange?: (text: string) => void;
  closeLabel: string;
  /** For a button that shows while there is text. */
  onClose?: () => void;
  trailing?: ReactNode;
}

/**
 * The order of the props counts: a caller can replace the type and aria-label, but not the
 * className, which comes after the spread.
 */
export function ListSearchField({ onChange, closeLabel, onClose, trailing, ...input }: ListSearchFieldProps) {
  return (
    <div className="border-line bg-fill-1 focus-within:bg-paper flex h-10 shrink-0 items-center gap-2 border-b pr-2 pl-4.5">
      <Search className="text-faint size-3.5 shrink-0" />
      <input
        type="search"
        aria-label={input.placeholder}
        {...input}
        className="placeholder:text-faint h-full min-w-0 flex-1 outline-none [&::-webkit-search-cancel-button]:hidden"
        onChange={({ target }) => onChange?.(target.value)}
      />
      {onClose && input.value && <IconButton icon={<X />} label={closeLabel} onClick={onClose} />}
      {trailing}
    </div>
  );
}
