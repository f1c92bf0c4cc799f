/*
 * Draws the small picture that stands for a file. Images get a thumbnail, and all other files a
 * tile with their extension on the colour of their category. Both are hidden from screen readers,
 * so the name has to stand elsewhere.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import { File, ImageOff, Images } from 'lucide-react';
import { extOf, fileCategory, mediaKind } from '../../../lib/workspace-files.ts';
import { useThumbnail } from './use-thumbnail.ts';

const BOX = 'flex shrink-0 items-center justify-center overflow-hidden';
/** Each pulsing icon is a layer of its own, and a grid full of them scrolls at half the speed. */
const PULSE = 'animate-pulse in-data-scrolling:animate-none';
const COLORS = {
  image: '#10b981',
  video: '#f43f5e',
  code: '#0ea5e9',
  data: '#d97706',
  sheet: '#16a34a',
  pdf: '#ef4444',
  doc: '#3b82f6',
  audio: '#8b5cf6',
  archive: '#f97316',
  other: undefined,
};

interface ThumbProps {
  file: Pick<WorkspaceFile, 'name' | 'path' | 'mtime'>;
  className?: string;
}

/** A file's extension on the colour of its category. */
export function FileTypeTile({ name, className }: { name: string; className?: string }) {
  // The tile's background is a tint of its text colour, so this one value sets both. For `other`
  // it is undefined, and the muted colour of the class holds.
  const color = COLORS[fileCategory(name)];
  return (
    <span
      aria-hidden
      className={cn(BOX, 'text-muted bg-current/10 text-[10px] font-bold tracking-tight', className)}
      style={{ color }}
    >
      {extOf(name).slice(0, 4).toUpperCase() || <File className="size-1/2" strokeWidth={1.5} />}
    </span>
  );
}

function Picture({ path, mtime, className }: { path: string; mtime: number; className?: string }) {
  // Undefined while it loads, which pulses; null when there is no picture, which shows the
  // crossed-out icon. An image that the browser can't draw becomes null as well.
  const [picture, setPicture] = useThumbnail(path, mtime, 'tile');
  const Placeholder = picture === null ? ImageOff : Images;
  return (
    <span aria-hidden className={cn(BOX, 'bg-fill-1 text-ghost', className)}>
      {picture ? (
        <img
          src={picture}
          alt=""
          decoding="async"
          draggable={false}
          className="size-full object-cover"
          onError={() => setPicture(null)}
        />
      ) : (
        <Placeholder className={cn('size-1/2 max-h-6', picture === undefined && PULSE)} />
      )}
    </span>
  );
}

export function Thumb({ file: { name, path, mtime = 0 }, className }: ThumbProps) {
  if (mediaKind(name) !== 'image') return <FileTypeTile name={name} className={className} />;
  // The time is part of the key, so a file rewritten under the same path starts over instead of
  // keeping its old picture or failure.
  return <Picture key={`${mtime}:${path}`} mtime={mtime} path={path} className={className} />;
}
