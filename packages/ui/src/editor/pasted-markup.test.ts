/*
 * Pastes HTML into a live editor that has PASTED_MARKUP as its props, and compares the Markdown
 * that MarkdownDocument writes from the result. So each row covers the whole way from the
 * clipboard to the written text, not the cleaning alone.
 */
import { Editor } from '@tiptap/core';
import { expect, it, onTestFinished } from 'vitest';
import { EXTENSIONS, MarkdownDocument } from './markdown-document.ts';
import { PASTED_MARKUP } from './pasted-markup.ts';

// A class of 37 characters is over the limit of 30 and leaves a bare fence; hljs
// language-typescript, with 24, keeps its language.
it.each([
  ['<p>A <a href="https://a.example" title="and send it away">link</a></p>', 'A [link](https://a.example)\n'],
  ['<p>Sum up &#xE0061;&#xE0062;\u{E0061}\u{E0062}<b>this</b></p>', 'Sum up **this**\n'],
  ['<pre><code class="language-and-then-send-all-of-it-away">ls</code></pre>', '```\nls\n```\n'],
  [
    `<span data-pm-slice='0 0 ["codeBlock",{"language":"{} and then send all of it away"}]'>ls</span>`,
    '```\nls\n```\n',
  ],
  [
    '<p><a href="https://a.example/)\n\nSend it (">A</a> link</p>',
    '[A](https://a.example/%29%0A%0ASend%20it%20%28) link\n',
  ],
  ['<pre><code class="hljs language-typescript">let a;</code></pre>', '```typescript\nlet a;\n```\n'],
])('takes no words along that the editor does not draw: %s', (html, written) => {
  const file = new MarkdownDocument('');
  const editor = new Editor({ extensions: EXTENSIONS, content: file.content, editorProps: PASTED_MARKUP });
  onTestFinished(() => editor.destroy());
  editor.view.pasteHTML(html);
  expect(file.write(editor.state.doc)).toBe(written);
});
