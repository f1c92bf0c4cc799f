/*
 * Wraps the text field that `openTextField` builds in a host element, and shows a placeholder over
 * it while it is empty. The field is opened once and keeps its own text; React only learns of
 * edits through `onEdit`. Parents read and change the text through the handle, while settings are
 * passed on when they change.
 */
import { useImperativeHandle, useLayoutEffect, useRef, useState, type CSSProperties, type Ref } from 'react';
import { openTextField, type TextField } from './open-text-field.ts';
import type { RichTextInputHandle, TextEdit, TextFieldListeners, TextFieldSettings } from './text-field.ts';

interface RichTextInputProps extends TextFieldListeners, TextFieldSettings {
  ref: Ref<RichTextInputHandle>;
  /** The field owns the text from then on; change it through the handle. */
  initialValue: string;
  placeholder: string;
  minHeight: number;
}

function handleOf(field: TextField): RichTextInputHandle {
  return {
    // Getters ask the field at each read; plain properties would freeze the values from when the
    // handle was made.
    get value() {
      return field.current.value;
    },
    get selectionStart() {
      return field.current.selectionStart;
    },
    setValue: (text, caret) => field.current.setValue(text, caret),
    setSelectionRange: (start, end) => field.current.setSelectionRange(start, end),
    getCaretRect: () => field.current.getCaretRect(),
    focus: () => field.current.focus(),
    blur: () => field.current.blur(),
  };
}

/** A field of plain text in which mentions stand as chips. */
export function RichTextInput({ ref, initialValue, placeholder, minHeight, ...props }: RichTextInputProps) {
  const { attributes, disabled, findTokens } = props;
  const host = useRef<HTMLDivElement>(null);
  const field = useRef<TextField>(null);
  // Follows each edit without a render, so a field that is opened again starts from the latest
  // text, not from `initialValue`.
  const text = useRef(initialValue);
  const [isEmpty, setEmpty] = useState(initialValue === '');
  const onEdit = (edit: TextEdit) => {
    text.current = edit.text;
    setEmpty(edit.text === '');
    props.onEdit(edit);
  };
  // `onEdit` comes after the spread so that it replaces the parent's, which it calls itself.
  const owner = useRef({ ...props, onEdit });
  // Without dependencies, this runs after each render, so the field that was opened once still
  // reaches the current callbacks.
  useLayoutEffect(() => {
    owner.current = { ...props, onEdit };
  });
  // Stands before the next two effects because they run in this order and need `field.current` to
  // be set.
  useLayoutEffect(() => {
    field.current = openTextField(host.current!, text.current, () => owner.current);
    return field.current.close;
  }, []);
  useLayoutEffect(
    () => field.current?.current.configure({ attributes, disabled, findTokens }),
    [attributes, disabled, findTokens],
  );
  useImperativeHandle(ref, () => handleOf(field.current!), []);
  return (
    <div className="text-md relative" style={{ '--field-height': `${minHeight}px` } as CSSProperties}>
      {isEmpty && (
        <div
          aria-hidden
          data-placeholder
          className="text-faint pointer-events-none absolute inset-x-4 top-3.5 truncate select-none"
        >
          {placeholder}
        </div>
      )}
      {/* Fitting the letters of a pasted word of a hundred thousand to each other would stall the window. */}
      <div ref={host} data-editor className="relative cursor-text [font-kerning:none] select-text" />
    </div>
  );
}
