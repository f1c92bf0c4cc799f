// A door of its own: the editor's libraries are large, and only loaded when a text is edited.
export * from './editor/TiptapMarkdownEditor.tsx';
