import { fileNameOf } from '@velto/ui';
import { parseJsonTree } from '@velto/ui/preview/json';
import {
  CodePreviewOverlay,
  DocumentFormattedMarkdownOverlay,
  DocumentPreviewOverlay,
  ImagePreviewOverlay,
  JSONPreviewOverlay,
  PDFPreviewOverlay,
  SpreadsheetPreviewOverlay,
} from '@velto/ui/previews';
import { useMemo } from 'react';
import type { FilePreviewState } from '../../hooks/use-link-interceptor.ts';
import { ownName } from '../../lib/workspace-files.ts';

const PLAN_FILE = /(^|[/\\])plans[/\\].*\.md$/;

interface JsonFileProps {
  isOpen: boolean;
  title?: string;
  onClose: () => void;
  filePath: string;
  content: string;
  error?: string;
}

/** What is no tree is shown as the text it is, never as an empty tree. */
function JsonFile(props: JsonFileProps) {
  const { content, error } = props;
  const data = useMemo(() => parseJsonTree(content), [content]);
  const isEmpty = content.trim() === '' && !error;
  if (data === undefined && !isEmpty) return <CodePreviewOverlay {...props} language="json" />;
  return <JSONPreviewOverlay {...props} data={data} />;
}

/** An attached file is stored under a longer name than the user gave it. Any other is named by its overlay. */
function uploadTitle(path: string): string | undefined {
  const name = fileNameOf(path);
  const own = ownName({ name, origin: 'upload' });
  return own === name ? undefined : own;
}

/** The overlay for the file that was clicked last. */
export default function FilePreviewRenderer({ state, onClose }: { state: FilePreviewState; onClose: () => void }) {
  const { filePath } = state;
  const frame = { isOpen: true, onClose, filePath, title: uploadTitle(filePath) };
  switch (state.type) {
    case 'image':
      return <ImagePreviewOverlay {...frame} />;
    case 'pdf':
      return <PDFPreviewOverlay {...frame} />;
    case 'spreadsheet':
      return <SpreadsheetPreviewOverlay {...frame} />;
    case 'document':
      return <DocumentPreviewOverlay {...frame} />;
    case 'code':
    case 'text':
      return <CodePreviewOverlay {...frame} language="plaintext" {...state} />;
    case 'json':
      return <JsonFile {...frame} {...state} />;
    case 'markdown':
      return (
        <DocumentFormattedMarkdownOverlay
          {...frame}
          {...state}
          variant={PLAN_FILE.test(filePath) ? 'plan' : 'response'}
        />
      );
  }
}
