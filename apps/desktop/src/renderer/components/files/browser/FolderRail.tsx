/*
 * Draws the row of folder chips above the files: one for all files, one for those without a
 * folder, one for each folder in the store, and at the end a button that turns into a name field.
 * A click on a chip sets the folder of the shared browser's filter, and the chip draws itself as
 * active from that same filter. Chips are also where dragged files can be dropped; the drop itself
 * is not handled here. Creating, renaming and deleting go straight to the browser's folder store,
 * and deletion takes one of two paths, depending on whether the folder still holds files.
 */
import { pointerIntersection } from '@dnd-kit/collision';
import { useDroppable } from '@dnd-kit/react';
import { cn, DropdownMenu, StyledDropdownMenuContent } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Folder, FolderPlus, Pencil, Trash2 } from 'lucide-react';
import { useCallback, useState, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import type { FileFolder, UseFileFolders } from '../../../hooks/use-file-folders.ts';
import { useNameInPlace } from '../../../lib/focus/use-name-in-place.ts';
import { confirmDeletion } from '../../ui/confirm.ts';
import { DeleteHolderDialog } from '../../ui/delete-holder-dialog.tsx';
import { FilterChip } from '../../ui/display/filter-chip.tsx';
import { Input } from '../../ui/input.tsx';
import { MoreMenuTrigger } from '../../ui/lists/more-menu-trigger.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { ALL, UNFILED, type FileBrowser } from './use-file-browser.ts';

/** Also those that the open browser doesn't show: files and media share their folders. */
const pathsIn = ({ assignments }: UseFileFolders, folderId: string): string[] =>
  Object.keys(assignments).filter((path) => assignments[path] === folderId);

function DeleteFileFolderDialog({
  folder,
  store,
  onClose,
}: {
  folder: FileFolder;
  store: UseFileFolders;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  // One list serves both the total in the text and the move, so the number shown is the number of
  // paths moved.
  const paths = pathsIn(store, folder.id);
  // The folder being deleted is no destination for its own files.
  const others = store.folders.filter(({ id }) => id !== folder.id).map(({ id, name }) => ({ value: id, label: name }));
  const remove = async (destinationId?: string) => {
    // The files move out before the folder goes, so none is left assigned to an id that no longer
    // exists; `sortIntoFolders` would count such a file as unfiled. Without a destination they get
    // null, which means no folder.
    store.assign(paths, destinationId ?? null);
    store.deleteFolder(folder.id);
    onClose();
  };
  return (
    <DeleteHolderDialog
      title={t('list.deleteFolder', { name: folder.name })}
      description={t('files.deleteFolderMoveDesc', { name: folder.name, total: paths.length })}
      destinations={{ label: t('files.moveItemsTo'), nowhere: t('sessionMenu.noFolder'), others }}
      deleteLabel={t('files.moveAndDelete')}
      onDelete={remove}
      onClose={onClose}
    />
  );
}

function Chip({ id, browser, children, ...button }: ComponentProps<'button'> & { id: string; browser: FileBrowser }) {
  // UNFILED is an id of the screen only, so a drop there carries null, the same value that
  // `assign` takes for no folder. ALL takes no drops, since it is not a place a file can be put.
  // The pointer decides which chip is hit, not the outline of the dragged item, which may cover
  // several chips.
  const { ref, isDropTarget } = useDroppable({
    id: `drop:${id}`,
    data: { folderId: id === UNFILED ? null : id },
    accept: 'file',
    disabled: id === ALL,
    collisionDetector: pointerIntersection,
  });
  // What follows the spread wins: a caller can add a title or a double click, but not replace the
  // click that filters.
  return (
    <FilterChip
      ref={ref}
      {...button}
      active={browser.filter.folder === id}
      className={cn(isDropTarget && 'ring-accent scale-105 ring-2')}
      onClick={() => browser.changeFilter({ folder: id })}
    >
      {children} <span className="tabular opacity-60">{browser.countIn(id)}</span>
    </FilterChip>
  );
}

interface NameFieldProps {
  name?: string;
  onName: (name: string) => void;
  onDone: () => void;
}

function NameField({ name, onName, onDone }: NameFieldProps) {
  const { t } = useTranslation();
  const field = useNameInPlace(onName, onDone);
  // The ref callback must keep its identity. React calls a new one after each render, which would
  // take the focus again every time.
  const focus = useCallback((input: HTMLInputElement | null) => takeFocus(input), []);
  return (
    <Input
      {...field}
      ref={focus}
      defaultValue={name}
      aria-label={t('files.folderName')}
      placeholder={t('files.folderName')}
      className="h-6.5 w-36 shrink-0 rounded-full"
    />
  );
}

function FolderChip({ folder, browser }: { folder: FileFolder; browser: FileBrowser }) {
  const { t } = useTranslation();
  const { store } = browser;
  // One state for both, so a chip is never renamed and deleted at once; undefined is the plain
  // chip.
  const [mode, setMode] = useState<'renaming' | 'deleting'>();
  const endRenaming = () => setMode(undefined);
  const remove = async () => {
    // A folder with 3 files opens the dialog that asks where they go; an empty one needs only a
    // yes or no. The count includes files that the open browser hides.
    if (pathsIn(store, folder.id).length > 0) setMode('deleting');
    else if (await confirmDeletion(folder.name)) store.deleteFolder(folder.id);
  };
  // The field stands in for the whole chip, so the folder has neither menu nor drop target until
  // the renaming ends.
  if (mode === 'renaming')
    return <NameField name={folder.name} onName={(name) => store.renameFolder(folder.id, name)} onDone={endRenaming} />;
  return (
    <div className="flex shrink-0 items-center">
      <Chip
        id={folder.id}
        browser={browser}
        title={t('files.folderChipHint')}
        onDoubleClick={() => setMode('renaming')}
      >
        <Folder />
        <span className="max-w-48 truncate">{folder.name}</span>
      </Chip>
      <DropdownMenu>
        <MoreMenuTrigger tooltip={false} />
        <StyledDropdownMenuContent>
          <MenuEntry icon={Pencil} label={t('common.rename')} onClick={() => setMode('renaming')} />
          <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={() => void remove()} />
        </StyledDropdownMenuContent>
      </DropdownMenu>
      {mode === 'deleting' && (
        <DeleteFileFolderDialog folder={folder} store={store} onClose={() => setMode(undefined)} />
      )}
    </div>
  );
}

export function FolderRail({ browser }: { browser: FileBrowser }) {
  const { t } = useTranslation();
  const [isAdding, setAdding] = useState(false);
  // An empty name creates nothing.
  const add = (name: string) => name && browser.store.createFolder(name);
  return (
    <div className="border-line flex min-h-11 shrink-0 items-center gap-1.5 overflow-x-auto border-b px-4">
      <Chip id={ALL} browser={browser}>
        {t('common.all')}
      </Chip>
      <Chip id={UNFILED} browser={browser}>
        {t('sessionMenu.noFolder')}
      </Chip>
      {browser.store.folders.map((folder) => (
        <FolderChip key={folder.id} folder={folder} browser={browser} />
      ))}
      {isAdding ? (
        <NameField onName={add} onDone={() => setAdding(false)} />
      ) : (
        <FilterChip className="bg-transparent" onClick={() => setAdding(true)}>
          <FolderPlus />
          {t('files.newFolder')}
        </FilterChip>
      )}
    </div>
  );
}
