import { cn, extensionOf } from '@velto/ui';
import { File, FileCode, FileText, Image, type LucideIcon } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';

const PREVIEWABLE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico'];
const THUMBNAIL_EDGE = 64;

const ICONS: [LucideIcon, string[]][] = [
  [FileText, ['md', 'markdown']],
  [Image, ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico']],
  [FileCode, ['ts', 'tsx', 'js', 'jsx', 'json', 'yaml', 'yml', 'py', 'rb', 'go', 'rs']],
];

/** The icon of a file's type, which gives way to a picture once the row has come into view. Keyed by its path. */
export const FileThumbnail = memo(function FileThumbnail({ path }: { path: string }) {
  const extension = extensionOf(path);
  const [Icon] = ICONS.find(([, extensions]) => extensions.includes(extension)) ?? [File];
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
      <Icon className={cn('text-faint size-3.5 transition-opacity duration-200', src && 'opacity-0')} />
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
