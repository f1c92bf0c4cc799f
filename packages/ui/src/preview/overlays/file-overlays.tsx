/*
 * Shows a file, named by its path, inside an overlay frame. The path goes to `Loaded` together
 * with one of the platform's read functions, and the result goes on to a viewer: pictures travel
 * as a data URL, while PDFs, workbooks and documents arrive as bytes through one shared wrapper.
 * The lightbox skips the reading, because its caller already holds the source.
 */
import type { ReactNode } from 'react';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { extensionOf } from '../classify-file.ts';
import { DocumentViewer, PdfViewer, WorkbookViewer } from '../lazy-viewers.ts';
import { ImageViewer } from '../viewers/ImageViewer.tsx';
import { Loaded } from '../viewers/Loaded.tsx';
import { OverlayFrame, type OverlayProps } from './OverlayFrame.tsx';

type FileOverlayProps = OverlayProps & { filePath: string };

export function ImagePreviewOverlay(props: FileOverlayProps) {
  return (
    <OverlayFrame {...props}>
      <Loaded from={props.filePath} load={usePlatform().onReadFileDataUrl}>
        {(src) => <ImageViewer src={src} alt={props.filePath} />}
      </Loaded>
    </OverlayFrame>
  );
}

/** For a picture that is at hand. */
export function ImageLightbox({ src, ...frame }: OverlayProps & { src: string }) {
  return (
    <OverlayFrame {...frame}>
      <ImageViewer src={src} alt={frame.title ?? ''} />
    </OverlayFrame>
  );
}

/**
 * `filePath` stays in `frame`, so it both reaches the overlay frame and names the file to read.
 */
function BytesOverlay({ children, ...frame }: FileOverlayProps & { children: (bytes: Uint8Array) => ReactNode }) {
  return (
    <OverlayFrame {...frame}>
      <Loaded from={frame.filePath} load={usePlatform().onReadFileBinary}>
        {children}
      </Loaded>
    </OverlayFrame>
  );
}

export function PDFPreviewOverlay(props: FileOverlayProps) {
  return <BytesOverlay {...props}>{(bytes) => <PdfViewer bytes={bytes} />}</BytesOverlay>;
}

export function SpreadsheetPreviewOverlay(props: FileOverlayProps) {
  // The name decides this, not the content: `csv` and `tsv` give true, `xlsx` gives false.
  const isText = ['csv', 'tsv'].includes(extensionOf(props.filePath));
  return <BytesOverlay {...props}>{(bytes) => <WorkbookViewer bytes={bytes} isText={isText} />}</BytesOverlay>;
}

export function DocumentPreviewOverlay(props: FileOverlayProps) {
  return <BytesOverlay {...props}>{(bytes) => <DocumentViewer bytes={bytes} title={props.filePath} />}</BytesOverlay>;
}
