import { useMemo } from 'react';
import { resolveInFolder } from '../../markdown/links.ts';
import { Markdown } from '../../markdown/Markdown.tsx';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { fileNameOf } from '../classify-file.ts';

export interface MarkdownDocumentProps {
  content: string;
  /** Relative links start from its folder. */
  filePath?: string;
  onOpenUrl?: (url: string) => void;
  onOpenFile?: (path: string) => void;
}

export function MarkdownDocument({ content, filePath, ...handlers }: MarkdownDocumentProps) {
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
