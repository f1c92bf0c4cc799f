/*
 * Gives an input for naming something in place, with the handlers of useNameInPlace. It is
 * uncontrolled, so name is only the text it starts with.
 */
import { selectText } from '../../../lib/focus/field-focus.ts';
import { useNameInPlace } from '../../../lib/focus/use-name-in-place.ts';
import { CONTROL_MARKS } from '../node/control-marks.ts';

interface NameFieldProps {
  name: string | undefined;
  placeholder: string;
  onRename: (name: string) => void;
  onDone: () => void;
}

export function NameField({ name, placeholder, onRename, onDone }: NameFieldProps) {
  const field = useNameInPlace(onRename, onDone);
  return (
    <input
      {...CONTROL_MARKS}
      {...field}
      autoFocus
      ref={selectText}
      aria-label={placeholder}
      placeholder={placeholder}
      defaultValue={name}
      className="bg-input text-foreground ring-line-focus h-6 rounded-sm px-1.5 ring-1 outline-none"
      onKeyDown={(event) => {
        // Stopped so that typing doesn't reach key handlers further up. This handler replaces the
        // one spread in above, so it has to call that itself.
        event.stopPropagation();
        field.onKeyDown(event);
      }}
    />
  );
}
