import { Node } from '@tiptap/core';

export const SOURCE_BLOCK = 'sourceBlock';

/** Markdown that the editor can't draw without losing some of it, such as a table: shown and written as it stands. */
export const SourceBlock = Node.create({
  name: SOURCE_BLOCK,
  group: 'block',
  content: 'text*',
  marks: '',
  code: true,
  defining: true,
  isolating: true,
  parseHTML: () => [{ tag: 'pre[data-source]', preserveWhitespace: 'full', priority: 60 }],
  renderHTML: () => ['pre', { 'data-source': '' }, 0],
  renderMarkdown: ({ content }) => content?.map(({ text }) => text).join('') ?? '',
});
