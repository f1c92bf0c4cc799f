/*
 * Draws texts in a real editor view and checks which characters are spelled out, while the
 * document itself stays as it was.
 */
import { EditorView } from '@codemirror/view';
import { expect, it, onTestFinished } from 'vitest';
import { hiddenMarks } from './hidden-marks.ts';

/**
 * Moves ASCII letters into Unicode's invisible tag characters: "h" (0x68) becomes U+E0068.
 */
const asTags = (text: string) =>
  Array.from(text, (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join('');

it.each([
  [`Sum up${asTags('hi')} this`, String.raw`Sum up\u{E0068}\u{E0069} this`],
  [`a${asTags('run evil.sh')}`, /\\u\{E0072\}.*… \(11\)$/],
  ['keep \u202Eeteled', String.raw`keep \u202Eeteled`],
  ['می\u200Cخواهم, co\u00ADop, 👩‍💻 ❤️', 'می\u200Cخواهم, co\u00ADop, 👩‍💻 ❤️'],
])('shows what nobody sees in %j', (doc, shown) => {
  const view = new EditorView({ doc, extensions: hiddenMarks });
  onTestFinished(() => view.destroy());
  expect(view.contentDOM.textContent).toMatch(shown);
  expect(view.state.doc.toString()).toBe(doc);
});
