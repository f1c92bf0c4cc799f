/*
 * Builds a CodeMirror view that behaves like a multi-line text field and wraps it in a handle
 * whose offsets count in the raw text. Key, paste and drop events go to the listeners before the
 * editor's own handling, and changes come back through an update listener. The listeners are
 * fetched through a function at each event, so the owner can swap them without rebuilding the
 * view. What may change later sits in a compartment that stays empty until `configure` is called.
 */
import {
  history,
  historyKeymap,
  insertNewline,
  isolateHistory,
  redo,
  standardKeymap,
  undo,
} from '@codemirror/commands';
import { Compartment, Prec, Transaction } from '@codemirror/state';
import { EditorView, keymap, type ViewUpdate } from '@codemirror/view';
import { findEdit } from '@velto/shared/utils/merge-texts';
import { hiddenMarks } from './hidden-marks.ts';
import type { RichTextInputHandle, TextEdit, TextFieldListeners, TextFieldSettings } from './text-field.ts';
import { tokenChips } from './token-chips.ts';

export interface Editor extends RichTextInputHandle {
  configure: (settings: TextFieldSettings) => void;
  destroy: () => void;
}

const THEME = EditorView.theme({
  '&': { maxHeight: 'min(40vh, 360px)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { font: 'inherit', overflowY: 'auto' },
  '&.cm-editor .cm-content': { padding: '14px 16px 4px', minHeight: 'var(--field-height)', caretColor: 'currentColor' },
  '.cm-line': { padding: '0' },
});

/** The library also undoes on Ctrl+U, which nobody expects of a text field. */
const UNDO_KEYS = historyKeymap.filter(({ run }) => run === undo || run === redo);

/**
 * One update can hold several transactions and changes, so the inserted pieces are joined before
 * they are judged. A typed "a" gives `typed: 'a'`; a paste, a composed letter or an emoji of two
 * UTF-16 units leaves it undefined.
 */
function describeEdit({ state, startState, changes, transactions, view }: ViewUpdate): TextEdit {
  let inserted = '';
  changes.iterChanges((_from, _to, _newFrom, _newTo, text) => (inserted += text.toString()));
  const events = transactions.map((transaction) => transaction.annotation(Transaction.userEvent));
  const isTyped = events.includes('input.type') && !view.composing && inserted.length === 1;
  return {
    text: state.doc.toString(),
    previousText: startState.doc.toString(),
    caret: state.selection.main.head,
    isUserEvent: events.some(Boolean),
    typed: isTyped ? inserted : undefined,
  };
}

/** Replaces only what differs, so that undo and the scroll position stay where the user was. */
function setText(view: EditorView, value: string, caret?: number): void {
  const before = view.state.doc.toString();
  // The document gives its lines back joined by "\n". Without this, "a\r\nb" would never equal the
  // "a\nb" it is stored as, and its length would be one too many.
  const text = value.replaceAll(/\r\n?/g, '\n');
  // With a caret given, equal text still goes on, since the caret may have to move.
  if (text === before && caret === undefined) return;
  const { from, to, text: insert } = findEdit(before, text);
  // The selection counts in the new text, so the caret is held to its length: 4 for "a\r\nb"
  // becomes 3. Full isolation keeps the change from merging with the typing before or after it
  // into one undo step.
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: Math.min(caret ?? text.length, text.length) },
    annotations: isolateHistory.of('full'),
    scrollIntoView: view.hasFocus,
  });
}

const listenTo = (listeners: () => TextFieldListeners) => [
  Prec.highest(
    EditorView.domEventHandlers({
      // A true answer stops the key bindings and the browser's default, so a listener can take
      // Enter before it inserts a line. While an input method composes, the answer is false and
      // the key stays with it.
      keydown: (event, view) => !event.isComposing && !view.composing && listeners().onKeyDown(event),
      paste: ({ clipboardData }) => listeners().onPasteFiles([...(clipboardData?.files ?? [])]),
      // Files become attachments further up; the library would put their content into the text.
      drop: ({ dataTransfer }) => dataTransfer?.types.some((type) => /^Files$|x-velto/.test(type)),
    }),
  ),
  EditorView.updateListener.of((update) => {
    // An edit also moves the caret but is reported only as an edit. A selection set by code
    // carries no 'select' event and is not reported.
    if (update.docChanged) listeners().onEdit(describeEdit(update));
    else if (update.transactions.some((transaction) => transaction.isUserEvent('select'))) listeners().onCaretMove();
  }),
];

export function createEditor(parent: HTMLElement, text: string, listeners: () => TextFieldListeners): Editor {
  const settings = new Compartment();
  const view = new EditorView({
    parent,
    doc: text,
    extensions: [
      THEME,
      EditorView.lineWrapping,
      history(),
      keymap.of([{ key: 'Enter', run: insertNewline, shift: insertNewline }, ...standardKeymap, ...UNDO_KEYS]),
      listenTo(listeners),
      hiddenMarks,
      settings.of([]),
    ],
  });
  // CodeMirror throws on a selection beyond the document, so an offset of 9 in a text of 5 becomes
  // 5.
  const within = (offset: number) => Math.min(offset, view.state.doc.length);
  // A new state has its caret at 0; a field opened with text should go on at its end.
  view.dispatch({ selection: { anchor: view.state.doc.length } });
  return {
    get value() {
      return view.state.doc.toString();
    },
    get selectionStart() {
      return view.state.selection.main.from;
    },
    setValue: (value, caret) => setText(view, value, caret),
    setSelectionRange: (start, end) => view.dispatch({ selection: { anchor: within(start), head: within(end) } }),
    // A position that is not drawn has no coordinates; the box of the whole editor stands in for
    // it.
    getCaretRect: () => view.coordsAtPos(view.state.selection.main.head) ?? view.dom.getBoundingClientRect(),
    focus() {
      const { anchor, head } = view.state.selection.main;
      view.focus();
      // Where a click beside the editor has taken the page's selection, the browser would go on at the start.
      const [from, to] = [view.domAtPos(anchor), view.domAtPos(head)];
      // Anchor and head are passed in their own order, so a selection made backwards stays
      // backwards.
      getSelection()?.setBaseAndExtent(from.node, from.offset, to.node, to.offset);
    },
    blur: () => view.contentDOM.blur(),
    configure({ attributes, disabled, findTokens }) {
      const extensions = [
        EditorView.contentAttributes.of(attributes),
        EditorView.editable.of(!disabled),
        tokenChips(findTokens),
      ];
      // Replaces all that the compartment held, so every call must bring the full settings. Text,
      // selection and undo history stay.
      view.dispatch({ effects: settings.reconfigure(extensions) });
    },
    destroy: () => view.destroy(),
  };
}
