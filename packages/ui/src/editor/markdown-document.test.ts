/*
 * Checks that a text comes back from the editor unchanged except where it was edited. The cases
 * load Markdown into a real editor, mostly type a few letters at a document position, and compare
 * what is written with the exact source expected.
 */
import { Editor } from '@tiptap/core';
import { expect, it, onTestFinished } from 'vitest';
import { EXTENSIONS, MarkdownDocument } from './markdown-document.ts';

/**
 * Mixes blocks that are kept as source, such as the table, the picture and the tasks, with ones
 * whose spelling would be lost if written anew: star bullets, `1)` numbers, extra blank lines and
 * a repeated definition.
 */
const REST = [
  'Call <name> with __care__ and [this][ref].',
  '| a | b |\n|---|---|\n| 1 | 2 |',
  '![picture](a.png)',
  '- [x] done\n- [ ] open',
  '* star\n* **`bold code`**\n\n\n## Close\n1) one\n2) two',
  '    indented',
  '[ref]: https://example.com\n[ref]: https://example.org',
].join('\n\n');

/**
 * Adopts the nodes right after the editor is made, as the component does, so that `write` can tell
 * untouched blocks by identity.
 */
function open(text: string) {
  const document = new MarkdownDocument(text);
  const editor = new Editor({ extensions: EXTENSIONS, content: document.content });
  document.adopt(editor.state.doc);
  onTestFinished(() => editor.destroy());
  const type = (letters: string, at: number) => editor.view.dispatch(editor.state.tr.insertText(letters, at));
  return { type, write: () => document.write(editor.state.doc) };
}

it.each(['\n', '\r\n'])('writes only the edited block anew, with %j line ends', (lineEnd) => {
  const text = `\n# Title\n\n${REST}\n`.replaceAll('\n', lineEnd);
  const { type, write } = open(text);
  expect(write()).toBe(text);
  type('My ', 1);
  expect(write()).toBe(text.replace('Title', 'My Title'));
});

it.each([
  ['Every spring\nwe count\nthe nests', 'Every'],
  ['- an item that\n  is wrapped\n  - and one\n    within it\n- last', 'an'],
  ['1. an item that\n   is wrapped\n2. last', 'an'],
  ['> a quote\n> of two lines', 'a'],
])('leaves the lines of a wrapped text as they are: %j', (text, word) => {
  // Positions count the opening of each node around the text: 1 within a paragraph, 2 for a
  // paragraph in a quote, 3 for one in an item of a list.
  const { type, write } = open(`${text}\n`);
  type('My ', text.startsWith('E') ? 1 : text.startsWith('>') ? 2 : 3);
  expect(write()).toBe(`${text.replace(word, `My ${word}`)}\n`);
});

it.each([
  '<name> & co',
  '**注意：**请看',
  '10~20度，30~40%',
  '见https://a.example/x，好',
  String.raw`so \(x_1\) and $$x_2$$`,
])('edits what it can not draw as source: %s', (text) => {
  const { type, write } = open(`${text}\n`);
  type('Dear ', 1);
  expect(write()).toBe(`Dear ${text}\n`);
});

it.each([
  ['[a](<my notes.md>) b', '[a](my%20notes.md) b'],
  ['[a](<x) Now (y>) b', '[a](x%29%20Now%20%28y) b'],
  ['[a](wiki/Foo_(bar)) b', '[a](wiki/Foo_(bar)) b'],
  ['````md\n```js\nlet a;\n```\n````', '````md\n```js\nlet a;\n```\n````'],
  ['- a\n\n  ~~~md\n  ```\n  x\n  ```\n  ~~~', '- a\n  ````md\n  ```\n  x\n  ```\n  ````'],
])('ends no address and no code before its end: %j', (text, written) => {
  // The longest run of backticks in the code is three, so the fence written around it has four.
  const editor = new Editor({ extensions: EXTENSIONS, content: new MarkdownDocument(text).content });
  onTestFinished(() => editor.destroy());
  // It adopted nothing, and so writes everything anew.
  expect(new MarkdownDocument('').write(editor.state.doc)).toBe(`${written}\n`);
});

// The editor holds one empty paragraph here, which yields no source, so not even a line end is
// written.
it('begins with an empty text', () => {
  const { type, write } = open('');
  expect(write()).toBe('');
  type('Hello', 1);
  expect(write()).toBe('Hello\n');
});

it.each(['*a '.repeat(8000) + 'b* '.repeat(8000), '> '.repeat(3000)])(
  'keeps what is too dear to read as source (%#)',
  (text) => {
    // One block holds the trimmed text; the blank at its end is kept apart and put back by
    // `write`.
    expect(new MarkdownDocument(text).content.content).toMatchObject([{ content: [{ text: text.trim() }] }]);
    expect(open(text).write()).toBe(text);
  },
);
