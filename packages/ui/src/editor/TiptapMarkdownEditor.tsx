/*
 * Edits a Markdown text as rich text and reports it as Markdown again. One `MarkdownDocument`
 * lives as long as the component: it supplies the first content, adopts the nodes the editor made
 * of it, and turns the edited nodes back into text.
 */
import { EditorContent, useEditor } from '@tiptap/react';
import { useLayoutEffect, useState } from 'react';
import { cn } from '../cn.ts';
import { EXTENSIONS, MarkdownDocument } from './markdown-document.ts';
import { PASTED_MARKUP } from './pasted-markup.ts';
import { RichToolbar } from './RichToolbar.tsx';

interface TiptapMarkdownEditorProps {
  /** Read once; a new `key` begins with another text. */
  initialMarkdown: string;
  /**
   * Gets the whole text, not the change, after each transaction that alters the document; moving
   * the caret doesn't call it.
   */
  onChange: (markdown: string) => void;
  label: string;
  className?: string;
}

// As large as the area, so that a press anywhere in it lands in the text.
const TEXT = cn(
  'markdown min-h-full px-[max(20px,calc(50%-380px))] py-5 outline-none',
  '[&_pre]:bg-fill-1 [&_pre]:ring-line [&_pre]:rounded-md [&_pre]:px-3 [&_pre]:py-2 [&_pre]:font-mono [&_pre]:text-base [&_pre]:ring-1 [&_pre]:ring-inset',
  '[&_:not(pre)>code]:bg-fill-2 [&_:not(pre)>code]:rounded-xs [&_:not(pre)>code]:px-1 [&_:not(pre)>code]:text-[0.88em]',
);

export function TiptapMarkdownEditor({ initialMarkdown, onChange, label, className }: TiptapMarkdownEditorProps) {
  const [document] = useState(() => new MarkdownDocument(initialMarkdown));
  const editor = useEditor({
    extensions: EXTENSIONS,
    content: document.content,
    autofocus: 'start',
    editorProps: {
      ...PASTED_MARKUP,
      attributes: { class: TEXT, role: 'textbox', 'aria-multiline': 'true', 'aria-label': label },
    },
    onUpdate: ({ transaction, editor: { state } }) => transaction.docChanged && onChange(document.write(state.doc)),
  });
  // Has to come before the first edit: nodes that were not adopted have no known source, and
  // `write` would then put the whole text in the library's own style.
  useLayoutEffect(() => document.adopt(editor.state.doc), [document, editor]);
  return (
    <div className={cn('flex min-h-0 flex-1 flex-col', className)}>
      <RichToolbar editor={editor} />
      <EditorContent editor={editor} className="min-h-0 flex-1 overflow-y-auto" />
    </div>
  );
}
