import { useMemo } from 'react';
import { resolveInFolder } from '../../markdown/links.ts';
import { Markdown } from '../../markdown/Markdown.tsx';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { fileNameOf } from '../classify-file.ts';
import { CodeViewer } from './CodeViewer.tsx';

export interface MarkdownDocumentProps {
  content: string;
  /** Relative links start from its folder. */
  filePath?: string;
  onOpenUrl?: (url: string) => void;
  onOpenFile?: (path: string) => void;
}

/** Finding its paragraphs alone would hold up the window for seconds. Its lines are there at once. */
export const isTooLongToFormat = (markdown: string): boolean => markdown.length > 2_000_000;

export function MarkdownDocument(props: MarkdownDocumentProps) {
  const { content, filePath } = props;
  // Bounded also in a box that grows with it, or all lines would be in view.
  if (isTooLongToFormat(content)) return <CodeViewer code={content} filePath={filePath} className="max-h-screen" />;
  return <FormattedDocument {...props} />;
}

function FormattedDocument({ content, filePath, ...handlers }: MarkdownDocumentProps) {
  const platform = usePlatform();
  const openFile = handlers.onOpenFile ?? platform.onOpenFile;
  const folder = filePath?.slice(0, -fileNameOf(filePath).length);
  const openLinked = useMemo(() => (path: string) => openFile?.(resolveInFolder(path, folder)), [openFile, folder]);
  return (
    <article className="mx-auto max-w-[760px] px-6 py-5">
      <Markdown onUrlClick={handlers.onOpenUrl ?? platform.onOpenUrl} onFileClick={openLinked}>
        {content}
      </Markdown>
    </article>
  );
}
