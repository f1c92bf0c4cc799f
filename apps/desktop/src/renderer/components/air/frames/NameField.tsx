import { cn } from '@velto/ui';
import { useRef, type KeyboardEvent } from 'react';
import { isLeft, selectText } from '../../../lib/focus/field-focus.ts';
import { CONTROL_MARKS } from '../node/control-marks.ts';

interface NameFieldProps {
  name: string | undefined;
  placeholder: string;
  className?: string;
  onRename: (name: string) => void;
  onDone: () => void;
}

/** Renames in place: Enter or leaving takes the name, Escape doesn't. */
export function NameField({ name, placeholder, className, onRename, onDone }: NameFieldProps) {
  const isCancelled = useRef(false);
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    isCancelled.current = event.key === 'Escape';
    if (isCancelled.current || (event.key === 'Enter' && !event.nativeEvent.isComposing)) event.currentTarget.blur();
  };
  return (
    <input
      {...CONTROL_MARKS}
      autoFocus
      ref={selectText}
      aria-label={placeholder}
      placeholder={placeholder}
      defaultValue={name}
      className={cn('bg-input text-foreground ring-line-focus h-6 rounded-sm px-1.5 ring-1 outline-none', className)}
      onKeyDown={handleKey}
      onBlur={(event) => {
        if (!isLeft(event)) return;
        if (!isCancelled.current) onRename(event.target.value.trim());
        onDone();
      }}
    />
  );
}
