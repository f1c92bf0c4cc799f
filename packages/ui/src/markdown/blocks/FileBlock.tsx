/*
 * Shows files named in a fenced JSON block, one at a time, with a switch between them and a full
 * view. The block gives the list of files, the language picks the kind of content, and each kind
 * reads its file through the matching platform action. The frame in the answer and the overlay
 * share the chosen index, so both show the same file.
 */
import { isRecord } from '@velto/shared/utils/is-record';
import { tryParseJson } from '@velto/shared/utils/try-parse-json';
import { useMemo, useState, type ComponentType } from 'react';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { ItemSwitch } from '../../preview/ItemSwitch.tsx';
import { PdfViewer } from '../../preview/lazy-viewers.ts';
import { OverlayFrame } from '../../preview/overlays/OverlayFrame.tsx';
import { HtmlFrame } from '../../preview/viewers/HtmlFrame.tsx';
import { ImageViewer } from '../../preview/viewers/ImageViewer.tsx';
import { Loaded } from '../../preview/viewers/Loaded.tsx';
import { MarkdownDocument } from '../../preview/viewers/MarkdownDocument.tsx';
import { filesOf, type BlockFile } from './block-files.ts';
import { BlockFrame, ExpandButton, InPreviewedFileContext, type BlockProps } from './BlockFrame.tsx';

/** `onExpand` is absent in the full view. */
type ContentProps = BlockFile & { onExpand?: () => void };

/**
 * Relies on `onReadFile` being there: the block is offered only on a platform that has the action
 * listed for its language.
 */
function Html({ src, label }: ContentProps) {
  return (
    <Loaded from={src} load={usePlatform().onReadFile}>
      {(html) => <HtmlFrame html={html} title={label} />}
    </Loaded>
  );
}

function Pdf({ src }: ContentProps) {
  return (
    <Loaded from={src} load={usePlatform().onReadFileBinary}>
      {(bytes) => <PdfViewer bytes={bytes} />}
    </Loaded>
  );
}

/**
 * The picture is a button in the answer and a viewer in the overlay. The presence of `onExpand`
 * alone tells the two apart.
 */
function Picture({ src, label, onExpand }: ContentProps) {
  return (
    <Loaded from={src} load={usePlatform().onReadFileDataUrl}>
      {(address) =>
        onExpand ? (
          <button type="button" className="block size-full cursor-zoom-in p-2" onClick={onExpand}>
            <img src={address} alt={label} className="size-full object-scale-down" />
          </button>
        ) : (
          <ImageViewer src={address} alt={label} />
        )
      }
    </Loaded>
  );
}

/**
 * The context reaches every block drawn inside the document, so a Markdown preview in there stays
 * plain code instead of loading another file.
 */
function MarkdownFile({ src }: ContentProps) {
  const { onReadFile } = usePlatform();
  return (
    <InPreviewedFileContext value>
      <Loaded from={src} load={onReadFile}>
        {(text) => <MarkdownDocument content={text} filePath={src} />}
      </Loaded>
    </InPreviewedFileContext>
  );
}

/** Fixed heights where possible, so that the chat doesn't move when a file arrives. */
const KINDS: Record<string, { Content: ComponentType<ContentProps>; size: string }> = {
  'html-preview': { Content: Html, size: 'h-[400px]' },
  'pdf-preview': { Content: Pdf, size: 'h-[400px]' },
  'image-preview': { Content: Picture, size: 'h-80' },
  'markdown-preview': { Content: MarkdownFile, size: 'max-h-[400px] overflow-auto' },
};

/** One file or several, shown inside an answer. */
export default function FileBlock({ code, language, fallback }: BlockProps) {
  // Parsed again only when the code changes, not when a file is chosen or the view expands.
  const block = useMemo(() => tryParseJson(code), [code]);
  const [index, setIndex] = useState(0);
  const [isExpanded, setExpanded] = useState(false);
  const files = filesOf(block);
  // The index outlives a change of the code, so it can point past a shorter list; the first file
  // is shown then. An empty list leaves no file and leads to the fallback.
  const file = files[index] ?? files[0];
  if (!file) return fallback;
  // The assertion holds because the viewer map sends only the four languages listed in `KINDS`
  // here. A new one has to be added in both places.
  const { Content, size } = KINDS[language]!;
  // A title in the block stands for all its files and stays while they are switched. Otherwise the
  // title follows the label of the current file.
  const title = isRecord(block) && typeof block.title === 'string' ? block.title : file.label;
  const itemSwitch = <ItemSwitch items={files} index={index} onChange={setIndex} />;
  const expand = () => setExpanded(true);
  // The content in the overlay gets no `onExpand`, which makes it the full view.
  return (
    <BlockFrame
      title={title}
      actions={
        <>
          {itemSwitch}
          <ExpandButton onClick={expand} />
        </>
      }
    >
      <div className={size}>
        <Content {...file} onExpand={expand} />
      </div>
      <OverlayFrame
        isOpen={isExpanded}
        onClose={() => setExpanded(false)}
        title={title}
        filePath={file.src}
        actions={itemSwitch}
      >
        <Content {...file} />
      </OverlayFrame>
    </BlockFrame>
  );
}
