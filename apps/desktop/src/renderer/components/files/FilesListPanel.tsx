/*
 * Lists the workspace's files with a search, a filter by origin and a choice of grouping. Data
 * runs one way: all files are filtered into `shown`, which is then split into `groups`. The list
 * mode draws the groups, while the other modes hand the flat `shown` to `FilesView`. Opening a
 * file goes through `useFileChoice`, which supplies the selected path and the sheet drawn at the
 * end.
 */
import { Group, ListFilter } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FilesViewMode } from '../../atoms/files-media.ts';
import {
  byExtension,
  byOrigin,
  filterFiles,
  groupFiles,
  originLabel,
  sectionLabel,
  type OriginFilter,
} from '../../lib/workspace-files.ts';
import { SegmentedBar, segmentedButton } from '../ui/header/segmented-bar.tsx';
import { useFileChoice } from './use-file-choice.tsx';
import { useFilesZone } from './use-files-zone.ts';
import { useWorkspaceFiles } from './use-workspace-files.ts';
import { FileListRow, LIST_LAYOUT } from './views/file-items.tsx';
import { FilesView } from './views/FilesView.tsx';
import { ChoiceMenu, FileSearch, NoFiles, OriginMenu } from './views/list-controls.tsx';
import { WindowedFiles } from './views/WindowedFiles.tsx';

type GroupBy = 'none' | 'type' | 'origin' | 'chat';

/** Every file that the workspace's chats were given or have made. */
export function FilesListPanel({ viewMode = 'list' }: { viewMode?: FilesViewMode; state?: unknown }) {
  const { t } = useTranslation();
  const { files, load } = useWorkspaceFiles();
  const [search, setSearch] = useState('');
  const [origin, setOrigin] = useState<OriginFilter>('all');
  // Undefined while nothing is filtered, which both picks the button's general label and leaves
  // its icon without the accent colour.
  const originName = origin === 'all' ? undefined : originLabel(origin);
  const [groupBy, setGroupBy] = useState<GroupBy>('none');
  const shown = useMemo(() => filterFiles(files, search, origin), [files, search, origin]);
  // Grouping by chat stands apart because it needs a translated heading for files whose chat has
  // no title. The other choices are looked up by name, and "none" passes undefined in place of a
  // grouping function.
  const groups = useMemo(() => {
    if (groupBy === 'chat') return groupFiles(shown, ({ sessionTitle }) => sessionTitle || t('files.noChat'));
    return groupFiles(shown, { none: undefined, type: byExtension(sectionLabel), origin: byOrigin() }[groupBy]);
  }, [shown, groupBy, t]);
  // Takes the groups and not `shown`, since grouping can change the order in which the files are
  // drawn.
  const { selectedPath, onOpen, sheet } = useFileChoice(groups);
  const groupings = {
    none: t('files.groupNone'),
    type: t('common.type'),
    origin: t('files.groupOrigin'),
    chat: t('files.groupChat'),
  };
  // The grouping stays as it is, because it hides no file.
  const clear = () => {
    setSearch('');
    setOrigin('all');
  };
  // Each view mode gets a place id of its own, such as "files list".
  const placeId = `files ${viewMode}`;
  const list =
    viewMode === 'list' ? (
      <WindowedFiles
        placeId={placeId}
        groups={groups}
        layout={LIST_LAYOUT}
        renderFile={(file) => (
          <FileListRow file={file} isSelected={file.path === selectedPath} onClick={() => onOpen(file.path)} />
        )}
      />
    ) : (
      <FilesView placeId={placeId} files={shown} viewMode={viewMode} selectedPath={selectedPath} onOpen={onOpen} />
    );
  const zoneRef = useFilesZone();
  // `isFiltered` looks at the files before filtering: with 12 files and no match it is true, with
  // no files at all it is false. That tells `NoFiles` whether clearing the search and filter could
  // bring something back.
  return (
    <div ref={zoneRef} className="flex min-h-0 flex-1 flex-col">
      <SegmentedBar>
        <ChoiceMenu labels={groupings} value={groupBy} onChange={setGroupBy}>
          <button type="button" className={segmentedButton}>
            <Group />
            {groupBy === 'none' ? t('sidebar.group') : groupings[groupBy]}
          </button>
        </ChoiceMenu>
        <OriginMenu files={files} value={origin} onChange={setOrigin}>
          <button type="button" className={segmentedButton}>
            <ListFilter className={originName && 'text-accent'} />
            {originName ?? t('files.filterByLabel')}
          </button>
        </OriginMenu>
      </SegmentedBar>
      <FileSearch kind="files" value={search} onChange={setSearch} />
      {shown.length > 0 ? list : <NoFiles kind="files" load={load} isFiltered={files.length > 0} onClear={clear} />}
      {sheet}
    </div>
  );
}
