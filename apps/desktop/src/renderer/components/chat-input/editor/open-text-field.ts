/*
 * Opens a field at once, on a textarea if need be, and exchanges it for the editor once that has
 * loaded. The loaded function is kept for the module's lifetime, so later fields start with the
 * editor. Holders must read `current` anew each time, since the exchange replaces it.
 */
import { afterDrawing } from '../../../lib/after-drawing.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import type { createEditor, Editor } from './create-editor.ts';
import { createStandIn } from './create-stand-in.ts';
import type { TextFieldListeners, TextFieldSettings } from './text-field.ts';

let create: typeof createEditor | undefined;

export async function loadEditor(): Promise<typeof createEditor> {
  create ??= (await import('./create-editor.ts')).createEditor;
  return create;
}

export interface TextField {
  /** The editor, or its stand-in until the editor has come. */
  current: Editor;
  close: () => void;
}

export function openTextField(
  parent: HTMLElement,
  text: string,
  owner: () => TextFieldListeners & TextFieldSettings,
): TextField {
  let isClosed = false;
  const close = () => {
    // The flag stops an exchange still under way, which would otherwise put an editor into a
    // closed field.
    isClosed = true;
    field.current.destroy();
  };
  const standIn = create ? undefined : createStandIn(parent, text, owner);
  const field: TextField = { current: standIn ?? create!(parent, text, owner), close };
  field.current.configure(owner());
  if (!standIn) return field;

  const takeOver = (createNext: typeof createEditor) => {
    if (isClosed) return;
    const { element } = standIn;
    const editor = createNext(parent, text, owner);
    editor.configure(owner());
    // As an edit, which can be undone.
    editor.setValue(element.value);
    editor.setSelectionRange(element.selectionStart, element.selectionEnd);
    if (document.activeElement === element) editor.focus();
    field.current = editor;
    standIn.destroy();
  };
  afterDrawing()
    .then(loadEditor)
    .then((loaded) => standIn.whenIdle(() => takeOver(loaded)), reportError);
  return field;
}
