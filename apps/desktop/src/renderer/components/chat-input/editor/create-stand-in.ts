/*
 * Puts a native textarea behind the same handle as the editor, so that text can be typed, set and
 * reported before the editor is there. Typing and `setValue` share one path, which compares the
 * field with the text last reported and stays silent when nothing differs. It reports neither
 * `typed` nor caret moves, and draws tokens as raw text.
 */
import type { Editor } from './create-editor.ts';
import type { TextFieldListeners } from './text-field.ts';

interface StandIn extends Editor {
  /** Calls back once no input method composes, since exchanging the field would break the word off. */
  whenIdle: (callback: () => void) => void;
  element: HTMLTextAreaElement;
}

export function createPlainField(parent: HTMLElement, text: string): HTMLTextAreaElement {
  const element = parent.appendChild(document.createElement('textarea'));
  element.className =
    'block field-sizing-content max-h-[min(40vh,360px)] min-h-(--field-height) w-full resize-none px-4 pt-3.5 pb-1 outline-none';
  element.value = text;
  return element;
}

/** A plain field for the moment in which the editor still loads: the first key of a window waits for nothing. */
export function createStandIn(parent: HTMLElement, text: string, listeners: () => TextFieldListeners): StandIn {
  const element = createPlainField(parent, text);
  let reported = text;
  let isComposing = false;
  const report = (isUserEvent: boolean) => {
    const previousText = reported;
    // Stored before the listener runs, so a listener that sets the text again is compared with the
    // new text and not with the old.
    reported = element.value;
    if (reported === previousText) return;
    listeners().onEdit({ text: reported, previousText, caret: element.selectionEnd, isUserEvent });
  };
  element.addEventListener('input', () => report(true));
  element.addEventListener('compositionstart', () => (isComposing = true));
  element.addEventListener('compositionend', () => (isComposing = false));
  element.addEventListener('keydown', (event) => {
    if (!event.isComposing && listeners().onKeyDown(event)) event.preventDefault();
  });
  element.addEventListener('paste', (event) => {
    if (listeners().onPasteFiles([...(event.clipboardData?.files ?? [])])) event.preventDefault();
  });
  return {
    element,
    get value() {
      return element.value;
    },
    get selectionStart() {
      return element.selectionStart;
    },
    setValue(value, caret = value.length) {
      element.value = value;
      // Has to come before the report, which reads the caret from the element.
      element.setSelectionRange(caret, caret);
      report(false);
    },
    setSelectionRange: (start, end) => element.setSelectionRange(start, end),
    // A textarea does not tell where its caret is drawn, so this is the box of the whole field.
    getCaretRect: () => element.getBoundingClientRect(),
    focus: () => element.focus({ preventScroll: true }),
    blur: () => element.blur(),
    configure({ attributes, disabled }) {
      element.disabled = disabled;
      for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
    },
    whenIdle(callback) {
      // The listener that resets `isComposing` was added earlier and so runs first; the callback
      // finds the composition over.
      if (isComposing) element.addEventListener('compositionend', callback, { once: true });
      else callback();
    },
    destroy: () => element.remove(),
  };
}
