import { useRef, type FocusEvent, type KeyboardEvent } from 'react';
import { useLastSave } from '../use-last-save.ts';
import { isLeft } from './field-focus.ts';

type Field = HTMLInputElement;

/**
 * The properties of a field that changes a name in its place. Enter takes the name, as does whatever leads away, and
 * Escape doesn't. A field that goes with its page or its window has not lost the focus before.
 */
export function useNameInPlace(take: (name: string) => unknown, onDone?: () => void) {
  const typed = useRef<string>(undefined);
  const end = (name?: string) => {
    typed.current = undefined;
    if (name !== undefined) take(name.trim());
    onDone?.();
  };
  useLastSave(() => {
    if (typed.current !== undefined) end(typed.current);
    return true;
  });
  const isCancelled = useRef(false);
  return {
    onChange({ currentTarget }: { currentTarget: Field }) {
      typed.current = currentTarget.value;
    },
    onBlur(event: FocusEvent<Field>) {
      if (isLeft(event)) end(isCancelled.current ? undefined : event.target.value);
    },
    onKeyDown(event: KeyboardEvent<Field>) {
      if (!['Enter', 'Escape'].includes(event.key) || event.nativeEvent.isComposing) return;
      event.preventDefault();
      event.stopPropagation();
      isCancelled.current = event.key === 'Escape';
      event.currentTarget.blur();
    },
  };
}
