/*
 * Shows a single file below a bar with its path, or a hint when no file is chosen. `Content`
 * classifies the file by its path and picks both a way of reading it and a viewer; `Loaded` runs
 * the read and hands the result to the viewer. Files that the path doesn't classify are judged by
 * their beginning, in `readUnknown`.
 */
import { classifyFile, escapeToLine, fileNameOf, IconButton, usePlatform } from '@velto/ui';
import {
  CodeViewer,
  DocumentViewer,
  ImageLightbox,
  ImageViewer,
  Loaded,
  PdfViewer,
  WorkbookViewer,
} from '@velto/ui/previews';
import { FileText, Maximize2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readStart, readText, toText } from '../../lib/read-file.ts';
import { extOf } from '../../lib/workspace-files.ts';
import { OutlinedDocument } from './OutlinedDocument.tsx';
import { readPicture } from './read-picture.ts';

const MAX_PICTURE_EDGE = 2048;

/**
 * Defined outside the component so that `Loaded` gets the same function at each render.
 */
const readLargePicture = (path: string) => readPicture(path, MAX_PICTURE_EDGE);

/**
 * The picture in the pane and the enlarged one share one `src`, so enlarging reads nothing again.
 */
function Picture({ src, path }: { src: string; path: string }) {
  const { t } = useTranslation();
  const [isEnlarged, setEnlarged] = useState(false);
  return (
    <div className="relative h-full">
      <ImageViewer src={src} alt={path} />
      <IconButton
        icon={<Maximize2 />}
        label={t('files.enlarge')}
        className="bg-paper absolute top-2 left-2"
        onClick={() => setEnlarged(true)}
      />
      <ImageLightbox src={src} title={fileNameOf(path)} isOpen={isEnlarged} onClose={() => setEnlarged(false)} />
    </div>
  );
}

/** "LICENSE" and "main.php" are texts. A film need not be read whole to see that it is none. */
async function readUnknown(path: string): Promise<string> {
  // A NUL character marks the file as no text. Its beginning is then returned as it is, NUL
  // included, and goes to `CodeViewer`; anything else is read in full.
  const start = toText(await readStart(path));
  return start.includes('\0') ? start : readText(path);
}

function Content({ path }: { path: string }) {
  const { onReadFileBinary } = usePlatform();
  const { type } = classifyFile(path);
  // For the viewers that work on the raw bytes. Pictures and texts have loaders of their own.
  const bytes = { from: path, load: onReadFileBinary };
  switch (type) {
    case 'image':
      return (
        <Loaded from={path} load={readLargePicture}>
          {(src) => <Picture src={src} path={path} />}
        </Loaded>
      );
    case 'pdf':
      return <Loaded {...bytes}>{(data) => <PdfViewer bytes={data} />}</Loaded>;
    case 'document':
      return <Loaded {...bytes}>{(data) => <DocumentViewer bytes={data} title={path} />}</Loaded>;
    case 'spreadsheet':
      // CSV and TSV files are classed as spreadsheets too, but hold plain text, which the viewer
      // has to be told.
      return (
        <Loaded {...bytes}>
          {(data) => <WorkbookViewer bytes={data} isText={['csv', 'tsv'].includes(extOf(path))} />}
        </Loaded>
      );
    case 'markdown':
      return (
        <Loaded from={path} load={readText}>
          {(text) => <OutlinedDocument content={text} filePath={path} />}
        </Loaded>
      );
    // Other known types are read as text at once. Only a file without a type, such as "LICENSE",
    // goes through the check of its beginning.
    default:
      return (
        <Loaded from={path} load={type ? readText : readUnknown}>
          {(text) => <CodeViewer code={text} filePath={path} />}
        </Loaded>
      );
  }
}

/** One file, in a pane of the window. */
export function FileViewer({ path }: { path: string | null }) {
  const { t } = useTranslation();
  // An empty path counts as none, like null.
  if (!path) {
    return (
      <div className="text-faint flex h-full flex-col items-center justify-center gap-1 p-8 text-center">
        <FileText className="mb-2 size-7" strokeWidth={1.25} />
        <p className="text-foreground font-medium">{t('fileViewer.noFileSelected')}</p>
        <p>{t('fileViewer.clickToView')}</p>
      </div>
    );
  }
  // The key on the lower part mounts it anew for each path, so neither the scroll position nor an
  // enlarged picture carries over to the next file.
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
