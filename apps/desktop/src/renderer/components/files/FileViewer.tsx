import { classifyFile, escapeToLine, extensionOf } from '@velto/ui';
import { CodeViewer, ImageViewer, Loaded, MarkdownDocument } from '@velto/ui/previews';
import { FileText } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';

const MAX_PICTURE_EDGE = 2048;

const readText = (path: string) => desktopApi().readFile(path);

/** The server's decoder refuses drawings, so they come as text. */
async function readPicture(path: string): Promise<string> {
  if (extensionOf(path) !== 'svg') return desktopApi().readFilePreviewDataUrl(path, MAX_PICTURE_EDGE);
  return `data:image/svg+xml;utf8,${encodeURIComponent(await readText(path))}`;
}

function Content({ path }: { path: string }) {
  const { type } = classifyFile(path);
  return (
    <Loaded from={path} load={type === 'image' ? readPicture : readText}>
      {(content) => {
        if (type === 'image') return <ImageViewer src={content} alt={path} />;
        if (type === 'markdown') return <MarkdownDocument content={content} filePath={path} />;
        return <CodeViewer code={content} filePath={path} />;
      }}
    </Loaded>
  );
}

/** One file, in a pane of the window. */
export function FileViewer({ path }: { path: string | null }) {
  const { t } = useTranslation();
  if (!path) {
    return (
      <div className="text-faint flex h-full flex-col items-center justify-center gap-1 p-8 text-center">
        <FileText className="mb-2 size-7" strokeWidth={1.25} />
        <p className="text-foreground font-medium">{t('fileViewer.noFileSelected')}</p>
        <p>{t('fileViewer.clickToView')}</p>
      </div>
    );
  }
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="border-line text-muted flex h-9 shrink-0 items-center gap-2 border-b px-4">
        <FileText className="size-3.5 shrink-0" />
        <span title={escapeToLine(path)} className="truncate font-mono text-xs select-all">
          {escapeToLine(path)}
        </span>
      </div>
      <div key={path} className="min-h-0 flex-1 overflow-auto">
        <Content path={path} />
      </div>
    </div>
  );
}
