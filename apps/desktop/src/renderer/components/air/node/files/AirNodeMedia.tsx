/*
 * Draws a column beside a chat with the pictures and files that its answers name and its messages
 * carry. The gathered paths are checked against the disk, while pictures from web or data
 * addresses skip that check. Pictures come first and open in the node viewer, which gets the whole
 * list and the place of the one clicked; files follow as rows that open by themselves.
 */
import type { AirBlock } from '@velto/shared/air/spec';
import { escapeToLine, fileNameOf, ForeignImage } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { memo, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { AirOutputs } from '../../use-air-canvas.ts';
import { dragsPath } from '../../../../lib/dragged-path.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';
import { gatherMedia, isLocalPath } from './air-artefacts.ts';
import { FileKindIcon } from './FileKindIcon.tsx';
import { FilePicture } from './FilePicture.tsx';
import { useExistingFiles, useOpenFile, type NodeFile } from './node-files.ts';

/**
 * It needs no control marks of its own, since the column around it carries them.
 */
function FileRow({ file }: { file: NodeFile }) {
  const open = useOpenFile();
  const name = escapeToLine(fileNameOf(file.path));
  return (
    <button
      type="button"
      {...dragsPath(file.path)}
      title={name}
      className="hover:bg-fill-2 flex shrink-0 items-center gap-2 rounded-md p-1 text-left text-md"
      onClick={() => open(file)}
    >
      <FileKindIcon name={name} className="size-7" />
      <span className="truncate">{name}</span>
    </button>
  );
}

/** The pictures and files of a whole chat, together beside it. */
export const AirNodeMedia = memo(function AirNodeMedia(props: { blocks: readonly AirBlock[]; outputs: AirOutputs }) {
  const { blocks, outputs } = props;
  const { t } = useTranslation();
  const show = useSetAtom(nodeViewerAtom);
  const media = useMemo(() => gatherMedia(blocks, outputs), [blocks, outputs]);
  const files = useExistingFiles(media.files);
  // Only local paths can be looked up on disk. The memo keeps the array the same until the media
  // change, not just until the next render.
  const onDisk = useExistingFiles(useMemo(() => media.images.filter(isLocalPath), [media]));
  const pictures = media.images
    .map((source) => ({ source, file: onDisk.find(({ path }) => path === source) }))
    .filter(({ source, file }) => file || !isLocalPath(source));
  // This must stay below the hooks, which have to run on every render.
  if (pictures.length + files.length === 0) return null;
  // The index counts in the filtered list, the same one that is drawn below, so the viewer starts
  // at the picture clicked. For a foreign image the click must land on the img element itself; one
  // on anything else in its box opens nothing.
  const open = (index: number) => show({ kind: 'pictures', pictures, index });
  return (
    <aside
      {...CONTROL_MARKS}
      aria-label={t('air.media.title')}
      className="nowheel pointer-events-auto flex min-h-0 items-start"
    >
      <span className="bg-line-strong mt-7 h-px w-4 shrink-0" />
      <div className="bg-paper border-line-strong flex max-h-full w-[172px] flex-col rounded-xl border shadow-xs">
        <h3 className="text-faint px-3 pt-2.5 pb-1.5 text-sm font-medium tracking-wide uppercase">
          {t('air.media.title')}
        </h3>
        <div className="flex flex-col gap-1.5 overflow-x-hidden overflow-y-auto px-2 pb-2 [scrollbar-width:none]">
          {pictures.map(({ source, file }, index) =>
            file ? (
              <FilePicture
                key={source}
                {...file}
                className="transition-transform hover:scale-101"
                onOpen={() => open(index)}
              />
            ) : (
              <div
                key={source}
                role="presentation"
                className="text-sm"
                onClick={({ target }) => target instanceof HTMLImageElement && open(index)}
              >
                <ForeignImage src={source} className="w-full cursor-zoom-in rounded-md" />
              </div>
            ),
          )}
          {files.map((file) => (
            <FileRow key={file.path} file={file} />
          ))}
        </div>
      </div>
    </aside>
  );
});
