import { cn, extensionOf, FileTypeIcon } from '@velto/ui';
import { memo, useState } from 'react';
import { thumbnailUrl } from '../../../shared/thumbnail-url.ts';
import { desktopApi } from '../../lib/desktop-api.ts';

const RASTER_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico'];
const PREVIEWABLE_EXTENSIONS = [...RASTER_EXTENSIONS, 'tiff', 'tif', 'heic', 'heif', 'pdf', 'svg', 'psd', 'ai'];
const THUMBNAIL_EDGE = 64;

/** The icon of a file's type, which gives way to a picture once the row has come into view. Keyed by its path. */
export const FileThumbnail = memo(function FileThumbnail({ path, size }: { path: string; size?: number }) {
  const extension = extensionOf(path);
  const [fromServer, setFromServer] = useState<string>();
  const [isShown, setShown] = useState(false);
  // This machine knows nothing of a remote workspace's files. Where the server fails too, the icon stays.
  const askServer = () => {
    if (fromServer || !RASTER_EXTENSIONS.includes(extension)) return;
    desktopApi()
      .readFilePreviewDataUrl(path, THUMBNAIL_EDGE)
      .then(setFromServer, () => {});
  };
  const fading = 'size-3.5 transition-opacity duration-200';
  return (
    <span className="relative size-3.5 shrink-0">
      <FileTypeIcon fileName={path} className={cn('text-faint', fading, isShown && 'opacity-0')} />
      {PREVIEWABLE_EXTENSIONS.includes(extension) && (
        <img
          src={fromServer ?? thumbnailUrl(path, size)}
          alt=""
          loading="lazy"
          className={cn('absolute inset-0 rounded-[2px] object-cover', fading, !isShown && 'opacity-0')}
          onLoad={() => setShown(true)}
          onError={askServer}
        />
      )}
    </span>
  );
});
