import { cn, extensionOf, FileTypeIcon } from '@velto/ui';
import { memo, useEffect, useRef, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';

const PREVIEWABLE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico'];
const THUMBNAIL_EDGE = 64;

/** The icon of a file's type, which gives way to a picture once the row has come into view. Keyed by its path. */
export const FileThumbnail = memo(function FileThumbnail({ path }: { path: string }) {
  const extension = extensionOf(path);
  const [src, setSrc] = useState<string>();
  const slot = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    if (!PREVIEWABLE_EXTENSIONS.includes(extension)) return undefined;
    const observer = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      // Where it fails, the icon stays.
      desktopApi()
        .readFilePreviewDataUrl(path, THUMBNAIL_EDGE)
        .then(setSrc, () => {});
    });
    observer.observe(slot.current!);
    return () => observer.disconnect();
  }, [path, extension]);
  return (
    <span ref={slot} className="relative size-3.5 shrink-0">
      <FileTypeIcon
        fileName={path}
        className={cn('text-faint size-3.5 transition-opacity duration-200', src && 'opacity-0')}
      />
      {src && (
        <img
          src={src}
          alt=""
          className="absolute inset-0 size-3.5 rounded-[2px] object-cover transition-opacity duration-200 starting:opacity-0"
        />
      )}
    </span>
  );
});
