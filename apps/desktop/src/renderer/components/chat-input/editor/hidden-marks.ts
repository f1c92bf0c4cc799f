/*
 * Draws runs of unseen characters as a visible mark of escapes and leaves the document untouched.
 * The matcher finds the runs, and the plugin keeps their decorations, which also serve as atomic
 * ranges, so the caret steps over a mark as a whole.
 */
import { Decoration, EditorView, MatchDecorator, ViewPlugin, WidgetType, type DecorationSet } from '@codemirror/view';
import { toEscape, UNSEEN_OR_ORDINARY } from '@velto/shared/utils/escape-hidden';

const MOST_SPELLED = 8;

class Mark extends WidgetType {
  readonly text: string;

  constructor(hidden: string) {
    super();
    const characters = Array.from(hidden);
    // The number counts the whole run, not what was cut: eleven characters give eight escapes and
    // "… (11)".
    const rest = characters.length > MOST_SPELLED ? `… (${characters.length})` : '';
    this.text = characters.slice(0, MOST_SPELLED).map(toEscape).join('') + rest;
  }

  override eq(other: Mark): boolean {
    return other.text === this.text;
  }

  toDOM(): HTMLElement {
    const mark = document.createElement('span');
    mark.className = 'bg-info/15 text-info-ink rounded-xs px-1 font-mono text-[0.85em]';
    mark.textContent = this.text;
    return mark;
  }
}

const decorator = new MatchDecorator({
  regexp: UNSEEN_OR_ORDINARY,
  // A match without the first group is ordinary text and stays as it is.
  decorate(add, from, to, { 1: hidden }) {
    if (hidden) add(from, to, Decoration.replace({ widget: new Mark(hidden) }));
  },
});

/** A page can put words on the clipboard that nobody sees. Pasted, they are sent as the user's own, so they show. */
export const hiddenMarks = ViewPlugin.define(
  (view) => ({
    marks: decorator.createDeco(view),
    update(update): void {
      this.marks = decorator.updateDeco(update, this.marks);
    },
  }),
  {
    decorations: ({ marks }): DecorationSet => marks,
    provide: (plugin) => EditorView.atomicRanges.of((view) => view.plugin(plugin)?.marks ?? Decoration.none),
  },
);
