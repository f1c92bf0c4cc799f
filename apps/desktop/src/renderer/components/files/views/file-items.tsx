/*
 * Draws one workspace file as a button, as a row of a list or as a cell of a grid, with the same
 * thumbnail component in both. Neither form keeps a state: the selection comes in as a prop, and
 * whatever else a caller passes, such as a click handler, goes onto the button. The button fills
 * its parent, so the one who places it decides its size.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import { Play } from 'lucide-react';
import type { ComponentProps } from 'react';
import { displayName, formatSize, joinFacts, mediaKind, originLabel } from '../../../lib/workspace-files.ts';
import { Thumb } from './Thumb.tsx';

export interface FileItemProps extends ComponentProps<'button'> {
  file: WorkspaceFile;
  isSelected: boolean;
}

/**
 * A layout with a fixed height, for which measureLayout answers with a single column.
 */
export const LIST_LAYOUT = { rowHeight: 52 };

/**
 * className is taken out of the rest so that it joins the row's own classes instead of being
 * replaced by them. The rest is spread after type and aria-current, so a caller can override both.
 */
export function FileListRow({ file, isSelected, className, ...button }: FileItemProps) {
  return (
    <button
      type="button"
      aria-current={isSelected}
      {...button}
      className={cn(
        'flex size-full items-center gap-3 px-4 text-left -outline-offset-2',
        isSelected ? 'bg-accent/10' : 'hover:bg-fill-1',
        className,
      )}
    >
      <Thumb file={file} className="size-9 rounded-md" />
      <span className="min-w-0">
        <span className="block truncate font-medium">{displayName(file)}</span>
        <span className="text-muted block truncate text-sm">
          {joinFacts(file.sessionTitle, originLabel(file.origin), formatSize(file.size))}
        </span>
      </span>
    </button>
  );
}

/** Without a caption a picture shows its name under the pointer; a tile, which says little else, always. */
export function FileGridCell({ file, isSelected, hasCaption, ...button }: FileItemProps & { hasCaption?: boolean }) {
  // Serves as tooltip and accessible name too, because the visible name may be transparent over an
  // image.
  const name = displayName(file);
  const kind = mediaKind(file.name);
  // Used only without a caption, when the name lies over the thumbnail. An image hides it until
  // the cell is hovered or has keyboard focus; a video or another file shows it at once.
  const overPicture = cn(
    'bg-popover/85 absolute inset-x-0 bottom-0',
    kind === 'image' && 'opacity-0 group-hover/cell:opacity-100 group-focus-visible/cell:opacity-100',
  );
  return (
    <button
      type="button"
      title={name}
      aria-label={name}
      aria-current={isSelected}
      {...button}
      className={cn(
        'group/cell relative flex size-full flex-col overflow-hidden rounded-lg text-left',
        isSelected ? 'ring-accent ring-2' : 'ring-line hover:ring-line-strong ring-1',
      )}
    >
      <Thumb file={file} className="text-md min-h-0 w-full flex-1" />
      {kind === 'video' && (
        <Play className="bg-foreground/70 text-background absolute top-1.5 right-1.5 size-5 rounded-full fill-current p-1.25" />
      )}
      <span className={cn('w-full px-2 py-1 text-xs', !hasCaption && overPicture)}>
        <span className="block truncate font-medium">{name}</span>
        {hasCaption && <span className="text-muted block">{formatSize(file.size)}</span>}
      </span>
    </button>
  );
}
