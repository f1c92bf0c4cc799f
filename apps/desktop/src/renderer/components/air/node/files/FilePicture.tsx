import { cn, escapeToLine, fileNameOf } from '@velto/ui';
import { useThumbnail } from '../../../files/views/use-thumbnail.ts';
import { dragsPath } from '../../../../lib/dragged-path.ts';
import { CONTROL_MARKS } from '../control-marks.ts';

interface FilePictureProps {
  path: string;
  mtime: number;
  /** The longer side, in pixels. */
  edge?: number;
  label?: string;
  className?: string;
  onOpen: () => void;
}

/** A picture of the workspace's machine, which no page can load by its path. One that can't be read is left out. */
export function FilePicture({ path, mtime, edge, label, className, onOpen }: FilePictureProps) {
  const [picture, setPicture] = useThumbnail(path, mtime, edge);
  if (picture === null) return null;
  const name = label || escapeToLine(fileNameOf(path));
  return (
    <button
      type="button"
      {...CONTROL_MARKS}
      {...dragsPath(path)}
      title={name}
      className={cn(
        'border-line bg-fill-1 block min-h-8 shrink-0 cursor-zoom-in overflow-hidden rounded-md border',
        className,
      )}
      onClick={onOpen}
    >
      {picture && (
        <img
          src={picture}
          alt={name}
          draggable={false}
          className="!m-0 block size-full object-cover object-top"
          onError={() => setPicture(null)}
        />
      )}
    </button>
  );
}
