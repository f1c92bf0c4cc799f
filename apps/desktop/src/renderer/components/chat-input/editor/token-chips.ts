/*
 * Draws each token that `findTokens` reports as a chip and lets the caret step over it as one.
 * Drawing and caret movement both ask `chipsOf`, which remembers the last text, so a document is
 * searched once for the two.
 */
import type { Extension } from '@codemirror/state';
import { Decoration, EditorView, WidgetType } from '@codemirror/view';
import type { TextFieldSettings } from './text-field.ts';

const CHIP = 'rounded-sm px-1.5 font-medium';
const NAME = 'bg-accent/10 text-accent-ink inline-block max-w-64 truncate align-bottom';
const PATH = 'bg-fill-2 box-decoration-clone py-0.5 wrap-anywhere';

class Chip extends WidgetType {
  readonly type: string;
  readonly label: string;
  readonly rawText: string;

  constructor(type: string, label: string, rawText: string) {
    super();
    this.type = type;
    this.label = label;
    this.rawText = rawText;
  }

  override eq(other: Chip): boolean {
    return other.rawText === this.rawText && other.label === this.label;
  }

  /**
   * Widgets keep events from the editor by default; false lets it handle a click on a chip.
   */
  override ignoreEvent(): boolean {
    return false;
  }

  toDOM(): HTMLElement {
    const chip = document.createElement('span');
    const isPath = this.type === 'file' || this.type === 'folder';
    chip.className = `${CHIP} ${isPath ? PATH : NAME}`;
    chip.dataset.token = this.rawText;
    chip.title = this.rawText.slice(1, -1);
    // For "src/lib/a.ts" this is 8, so "src/lib/" is drawn faint and "a.ts" normally. The pattern
    // also matches nothing at the end, so the search never gives -1. Other types get 0 and an
    // empty folder part.
    const nameAt = isPath ? this.label.search(/[^\\/]*$/) : 0;
    const folder = document.createElement('span');
    folder.className = 'text-faint font-normal';
    folder.textContent = this.label.slice(0, nameAt);
    chip.append(folder, this.label.slice(nameAt), this.type === 'folder' ? '/' : '');
    return chip;
  }
}

/** The document stays the raw text, so offsets, copying and undo know nothing of chips. */
export function tokenChips(findTokens: TextFieldSettings['findTokens']): Extension {
  let known = { text: '', chips: Decoration.none };
  const chipsOf = (text: string) => {
    if (text === known.text) return known.chips;
    const ranges = findTokens(text).map(({ from, to, type, label }) =>
      Decoration.replace({ widget: new Chip(type, label, text.slice(from, to)) }).range(from, to),
    );
    // `true` has the ranges sorted, so `findTokens` may report them in any order.
    known = { text, chips: Decoration.set(ranges, true) };
    return known.chips;
  };
  return [
    EditorView.decorations.compute(['doc'], ({ doc }) => chipsOf(doc.toString())),
    EditorView.atomicRanges.of(({ state }) => chipsOf(state.doc.toString())),
  ];
}
