/*
 * Asks where the contents of a folder should go, then moves them and deletes the folder. The total
 * in the description and the paths that are moved come from the same list, read from the store's
 * assignments, so the dialog announces what it will move.
 */
import { useTranslation } from 'react-i18next';
import type { FileFolder, UseFileFolders } from '../../../hooks/use-file-folders.ts';
import { DeleteHolderDialog } from '../../ui/delete-holder-dialog.tsx';

/** Also those that the open browser doesn't show: files and media share their folders. */
export const pathsIn = ({ assignments }: UseFileFolders, folderId: string): string[] =>
  Object.keys(assignments).filter((path) => assignments[path] === folderId);

export function DeleteFileFolderDialog({
  folder,
  store,
  onClose,
}: {
  folder: FileFolder;
  store: UseFileFolders;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const paths = pathsIn(store, folder.id);
  // The folder itself is left out, as it can't take in its own files.
  const others = store.folders.filter(({ id }) => id !== folder.id).map(({ id, name }) => ({ value: id, label: name }));
  const remove = async (destinationId?: string) => {
    // The files get their new place while the folder still exists. No chosen destination becomes
    // null, which stands for no folder.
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
