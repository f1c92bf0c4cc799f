/*
 * Shows the pictures and videos among the workspace's files, searchable and grouped by month. The
 * files are narrowed in two steps, first to media and then by the search, and the result is split
 * into months. The grid draws those months, while other view modes pass the flat result to
 * `FilesView`. A click goes to `useFileChoice`, which supplies the sheet.
 */
import { useMemo, useState } from 'react';
import type { FilesViewMode } from '../../atoms/files-media.ts';
import { filterMedia, groupByMonth, mediaKind } from '../../lib/workspace-files.ts';
import { useFileChoice } from './use-file-choice.tsx';
import { useFilesZone } from './use-files-zone.ts';
import { useWorkspaceFiles } from './use-workspace-files.ts';
import { FileGridCell } from './views/file-items.tsx';
import { FilesView } from './views/FilesView.tsx';
import { FileSearch, NoFiles } from './views/list-controls.tsx';
import { WindowedFiles } from './views/WindowedFiles.tsx';

const GALLERY_LAYOUT = { cell: 104, gap: 6 };

/** The pictures and videos of all chats, by month. */
export function MediaGalleryPanel({ viewMode = 'grid' }: { viewMode?: FilesViewMode; state?: unknown }) {
  const { files, load } = useWorkspaceFiles();
  const [search, setSearch] = useState('');
  // Kept apart from `shown` because the empty state needs the count before the search: five
  // documents and no picture make it 0, so the gallery counts as empty and not as filtered.
  const media = useMemo(() => files.filter(({ name }) => mediaKind(name)), [files]);
  const shown = useMemo(() => filterMedia(media, search), [media, search]);
  const months = useMemo(() => groupByMonth(shown), [shown]);
  // Gets the months, the same grouping that the grid draws.
  const { selectedPath, onOpen, sheet } = useFileChoice(months);
  const placeId = `media ${viewMode}`;
  const gallery =
    viewMode === 'grid' ? (
      <WindowedFiles
        placeId={placeId}
        groups={months}
        layout={GALLERY_LAYOUT}
        renderFile={(file) => (
          <FileGridCell file={file} isSelected={file.path === selectedPath} onClick={() => onOpen(file.path)} />
        )}
      />
    ) : (
      <FilesView placeId={placeId} files={shown} viewMode={viewMode} selectedPath={selectedPath} onOpen={onOpen} />
    );
  const zoneRef = useFilesZone();
  return (
    <div ref={zoneRef} className="flex min-h-0 flex-1 flex-col">
      <FileSearch kind="media" value={search} onChange={setSearch} />
      {shown.length > 0 ? (
        gallery
      ) : (
        <NoFiles kind="media" load={load} isFiltered={media.length > 0} onClear={() => setSearch('')} />
      )}
      {sheet}
    </div>
  );
}
