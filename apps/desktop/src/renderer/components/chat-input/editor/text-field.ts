/** A stretch of the raw text that is drawn as one chip, and stepped over and deleted as one. */
export interface TextToken {
  from: number;
  to: number;
  type: string;
  label: string;
}

export interface TextEdit {
  text: string;
  previousText: string;
  caret: number;
  /** False for text that code has set: a restored draft, the emptying after a send. */
  isUserEvent: boolean;
  /** The one character that a key has just put in; absent for pasted and composed text. */
  typed?: string;
}

export interface RichTextInputHandle {
  /** The raw text, tokens spelled out. */
  readonly value: string;
  readonly selectionStart: number;
  /** One step of undo. The caret goes to the end unless it is given. */
  setValue: (text: string, caret?: number) => void;
  setSelectionRange: (start: number, end: number) => void;
  getCaretRect: () => { left: number; top: number };
  focus: () => void;
  blur: () => void;
}

export interface TextFieldListeners {
  onEdit: (edit: TextEdit) => void;
  /** Answers whether it took the key. Keys of an input method never get here. */
  onKeyDown: (event: KeyboardEvent) => boolean;
  /** Answers whether it took the files; otherwise the clipboard's text is pasted. */
  onPasteFiles: (files: File[]) => boolean;
  onCaretMove: () => void;
}

export interface TextFieldSettings {
  attributes: Record<string, string>;
  disabled: boolean;
  findTokens: (text: string) => TextToken[];
}

interface ComposingKeyEvent {
  key: string;
  isComposing?: boolean;
  nativeEvent?: { isComposing?: boolean };
}

/** Such an Escape cancels the composition, and is no business of a menu or of the window. */
export const isEscapeDuringComposition = (event: ComposingKeyEvent, composing: boolean): boolean =>
  event.key === 'Escape' && Boolean(composing || event.isComposing || event.nativeEvent?.isComposing);
