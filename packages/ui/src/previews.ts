/**
 * A door of its own, to be loaded when somebody takes a closer look. The large libraries behind it wait longer still.
 */
export * from './preview/overlays/ActivityCardsOverlay.tsx';
export * from './preview/overlays/file-overlays.tsx';
export * from './preview/overlays/text-overlays.tsx';
export { DocumentViewer, PdfViewer, WorkbookViewer } from './preview/lazy-viewers.ts';
export * from './preview/PreviewHeader.tsx';
export * from './preview/SideHandle.tsx';
export * from './preview/tool-results.ts';
export * from './preview/viewers/CodeEditor.tsx';
export * from './preview/viewers/CodeViewer.tsx';
export * from './preview/viewers/ImageCardStack.tsx';
export * from './preview/viewers/ImageViewer.tsx';
export * from './preview/viewers/MarkdownDocument.tsx';
export * from './preview/viewers/Loaded.tsx';
