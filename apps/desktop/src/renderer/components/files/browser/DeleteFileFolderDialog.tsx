import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FileFolder, UseFileFolders } from '../../../hooks/use-file-folders.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx';
import { Select } from '../../ui/select.tsx';
import { UNFILED } from './use-file-browser.ts';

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
  const [destination, setDestination] = useState(UNFILED);
  const paths = pathsIn(store, folder.id);
  const others = store.folders.filter(({ id }) => id !== folder.id).map(({ id, name }) => ({ value: id, label: name }));
  const remove = () => {
    store.assign(paths, destination === UNFILED ? null : destination);
    store.deleteFolder(folder.id);
    onClose();
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('list.deleteFolder', { name: folder.name })}</DialogTitle>
          <DialogDescription>
            {t('files.deleteFolderMoveDesc', { name: folder.name, total: paths.length })}
          </DialogDescription>
        </DialogHeader>
        <Select
          aria-label={t('files.moveItemsTo')}
          items={[{ value: UNFILED, label: t('sessionMenu.noFolder') }, ...others]}
          value={destination}
          onValueChange={setDestination}
        />
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" onClick={remove}>
            {t('files.moveAndDelete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
