/*
 * Shows cards below an answer for the files it names, each with a button to open the file and,
 * where possible, a preview of its beginning. ProducedFiles finds the paths in the answer, keeps
 * those that exist and are recent enough, and draws a card for each of the first few. The card
 * then picks a reader by the file's path and loads the preview itself.
 */
import type { AirBlock } from '@velto/shared/air/spec';
import { escapeToLine, fileNameOf } from '@velto/ui';
import { Maximize2 } from 'lucide-react';
import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { dragsPath } from '../../../../lib/dragged-path.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { producedFiles } from './air-artefacts.ts';
import { previewReaderOf } from './card-previews.tsx';
import { FileKindIcon } from './FileKindIcon.tsx';
import { MAX_PREVIEW_BYTES, useExistingFiles, useOpenFile, type NodeFile } from './node-files.ts';

/** The rest are in the drawer. */
const MAX_CARDS = 4;
/** Some file systems keep their times in steps of two seconds. */
const CLOCK_SLACK_MS = 2000;

/** Keyed by its file and that file's time. */
function AirArtefactCard({ file }: { file: NodeFile }) {
  const { t } = useTranslation();
  const open = useOpenFile();
  const { path, size } = file;
  // Without a reader, for a file too large or of a kind with no preview, the card is just its row
  // with the name.
  const read = size <= MAX_PREVIEW_BYTES ? previewReaderOf(path) : undefined;
  // Undefined while loading, null once reading has failed.
  const [preview, setPreview] = useState<ReactNode>();
  // The readers are constants of their module, so a render does not start the reading again. The
  // void keeps the promise from being returned to React as a cleanup.
  useEffect(() => void read?.(path).then(setPreview, () => setPreview(null)), [read, path]);
  // A file whose preview fails loses its whole card, not just the picture of its content.
  if (preview === null) return null;
  const name = escapeToLine(fileNameOf(path));
  return (
    <div
      {...CONTROL_MARKS}
      {...dragsPath(path)}
      className="border-line-strong hover:border-line-focus relative overflow-hidden rounded-lg border transition-colors"
    >
      <button
        type="button"
        title={escapeToLine(path)}
        className="flex h-10 w-full items-center gap-2 px-3 text-left -outline-offset-2 after:absolute after:inset-0 after:z-1"
        onClick={() => open(file)}
      >
        <FileKindIcon name={name} className="size-5" />
        <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
        <Maximize2 aria-hidden className="text-faint size-3" />
        <span className="text-faint text-sm">{t('common.open')}</span>
      </button>
      {read && (
        <div inert className="border-line max-h-80 overflow-hidden border-t mask-b-from-[280px] mask-b-to-[320px]">
          {preview ?? <div className="bg-fill-1 h-24 animate-pulse" />}
        </div>
      )}
    </div>
  );
}

/** The files that an answer names and that were written since its run began: one it only read is not its work. */
export function ProducedFiles({ block: { ranAt = 0, usage }, answer }: { block: AirBlock; answer: string }) {
  const named = useExistingFiles(useMemo(() => producedFiles(answer), [answer]));
  // The run's time is counted back from ranAt: with ranAt at 100,000 and 30,000 ms of use, files
  // from 68,000 on count. Without usage the bound is 0, which lets every existing file through.
  const began = usage ? ranAt - usage.ms - CLOCK_SLACK_MS : 0;
  const made = named.filter(({ mtime }) => mtime >= began).slice(0, MAX_CARDS);
  return made.map((file) => <AirArtefactCard key={`${file.mtime}:${file.path}`} file={file} />);
}
