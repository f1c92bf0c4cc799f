/*
 * Puts together the search, the toolbar menus, the folder rail and the files themselves. They work
 * on one browser object: the menus and the search change its filter, grouping and selection, and
 * Body draws its groups as a table, a list or a grid. FileDragging encloses them, so that the rail
 * and the files belong to the same drag context.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { PopupMenu } from '@velto/ui';
import { Folder, FolderInput, FolderX, Group, ListFilter, type LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import type { FilesViewMode } from '../../../atoms/files-media.ts';
import { originLabel } from '../../../lib/workspace-files.ts';
import { Button } from '../../ui/button.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { FileGridCell, FileListRow, LIST_LAYOUT } from '../views/file-items.tsx';
import { ChoiceMenu, FileSearch, NoFiles, OriginMenu } from '../views/list-controls.tsx';
import { WindowedFiles } from '../views/WindowedFiles.tsx';
import { DraggableItem, type BrowserViewProps } from './DraggableItem.tsx';
import { FileDragging } from './FileDragging.tsx';
import { FilesMediaTable } from './FilesMediaTable.tsx';
import { FolderRail } from './FolderRail.tsx';
import { NO_FILTER, type FileBrowser } from './use-file-browser.ts';

type FilesMediaBrowserProps = BrowserViewProps & { viewMode: FilesViewMode };

const GRID_LAYOUT = { cell: 120, gap: 8 };

/**
 * In a narrow window only the icon is left, so the label is given as aria-label too. The remaining
 * props go on to Button, which lets a menu that has this as its trigger add its own.
 */
function ToolbarButton({
  icon: Icon,
  label,
  isActive,
  ...button
}: ComponentProps<typeof Button> & { icon: LucideIcon; label: string; isActive: boolean }) {
  return (
    <Button variant="ghost" size="sm" aria-label={label} {...button}>
      <Icon className={isActive ? 'text-accent' : ''} />
      <span className="max-sm:hidden">{label}</span>
    </Button>
  );
}

function Menus({ browser }: { browser: FileBrowser }) {
  const { t } = useTranslation();
  const { selection, store, filter, grouping } = browser;
  // Takes null for no folder. Emptying the selection afterwards also removes the move menu, which
  // is drawn only while something is selected.
  const move = (folderId: string | null) => {
    store.assign([...selection], folderId);
    browser.setSelection(new Set());
  };
  const { origin } = filter;
  const filterLabel = t('files.filterByLabel');
  // The keys are the values that the grouping can have, so the same record fills the menu and
  // names the current choice on the button.
  const groupings = { none: t('files.groupNone'), kind: t('common.type'), origin: t('files.groupOrigin') };
  return (
    <>
      {selection.size > 0 && (
        <PopupMenu
          trigger={
            <ToolbarButton isActive icon={FolderInput} label={`${t('files.moveItemsTo')} (${selection.size})`} />
          }
        >
          <MenuEntry icon={FolderX} label={t('sessionMenu.noFolder')} onClick={() => move(null)} />
          {store.folders.map(({ id, name }) => (
            <MenuEntry key={id} icon={Folder} label={name} onClick={() => move(id)} />
          ))}
        </PopupMenu>
      )}
      <OriginMenu files={browser.files} value={origin} onChange={(next) => browser.changeFilter({ origin: next })}>
        <ToolbarButton
          icon={ListFilter}
          label={origin === 'all' ? filterLabel : `${filterLabel}: ${originLabel(origin)}`}
          isActive={origin !== 'all'}
        />
      </OriginMenu>
      <ChoiceMenu align="end" labels={groupings} value={grouping} onChange={browser.setGrouping}>
        <ToolbarButton
          icon={Group}
          label={grouping === 'none' ? t('sidebar.group') : `${t('sidebar.group')}: ${groupings[grouping]}`}
          isActive={grouping !== 'none'}
        />
      </ChoiceMenu>
    </>
  );
}

function Body({ viewMode, ...view }: FilesMediaBrowserProps) {
  const { kind, load, files, shown, groups, changeFilter } = view.browser;
  // There are two ways to have nothing to show: no files at all, or a filter that leaves none
  // over. isFiltered tells them apart by whether files has entries, and clearing goes back to
  // NO_FILTER.
  if (shown.length === 0)
    return <NoFiles kind={kind} load={load} isFiltered={files.length > 0} onClear={() => changeFilter(NO_FILTER)} />;
  // The table wraps its rows in DraggableItem itself, since their cells depend on the visible
  // columns, so it leaves before renderFile is made.
  if (viewMode === 'table') return <FilesMediaTable {...view} />;
  const isGrid = viewMode === 'grid';
  // List and grid share the wrapper and differ in what it holds. The row's pl-10 keeps its content
  // clear of the checkbox, which is laid over the row's left end.
  const renderFile = (file: WorkspaceFile) => (
    <DraggableItem {...view} file={file} boxClassName={isGrid ? 'top-2 left-2' : 'top-4.75 left-4'}>
      {(item) => (isGrid ? <FileGridCell {...item} /> : <FileListRow {...item} className="pl-10" />)}
    </DraggableItem>
  );
  // Unlike the table, list and grid pass neither a collapsed set nor onToggleGroup.
  return <WindowedFiles groups={groups} layout={isGrid ? GRID_LAYOUT : LIST_LAYOUT} renderFile={renderFile} />;
}

/**
 * Search text and origin are parts of one filter, and each control hands changeFilter only its own
 * part.
 */
export function FilesMediaBrowser(props: FilesMediaBrowserProps) {
  const { browser } = props;
  return (
    <FileDragging browser={browser}>
      <FileSearch
        kind={browser.kind}
        value={browser.filter.search}
        trailing={<Menus browser={browser} />}
        onChange={(search) => browser.changeFilter({ search })}
      />
      <FolderRail browser={browser} />
      <Body {...props} />
    </FileDragging>
  );
}
