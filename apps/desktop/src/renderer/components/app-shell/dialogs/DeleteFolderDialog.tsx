import { useAtom, useAtomValue } from 'jotai';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { folderDeletionAtom } from '../../../atoms/shell.ts';
import { foldersAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx';
import { Select } from '../../ui/select.tsx';
import { showFailure } from '../../window/show-failure.ts';
import { forEachChat } from './delete-project.ts';

const NO_FOLDER = 'none';

/** Deletes a folder of chats, after they have gone into another one or into none. */
export function DeleteFolderDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [folder, setFolder] = useAtom(folderDeletionAtom);
  const sessions = useAtomValue(sessionMetaMapAtom);
  const folders = useAtomValue(foldersAtom);
  const [destinationId, setDestinationId] = useState(NO_FOLDER);
  const [isBusy, setBusy] = useState(false);
  if (!folder) return null;
  const sessionIds = [...sessions.values()].filter(({ folderId }) => folderId === folder.id).map(({ id }) => id);
  const count = sessionIds.length;
  const destinations = folders.filter(({ id }) => id !== folder.id).map(({ id, name }) => ({ value: id, label: name }));
  const close = () => setFolder(null);

  const remove = async () => {
    const move = (id: string) => desktopApi().sessionCommand(id, { type: 'setFolderId', folderId: destinationId });
    if (destinationId !== NO_FOLDER) await forEachChat(sessionIds, move);
    await desktopApi().deleteFolder(activeWorkspaceId, folder.id);
  };
  const confirm = () => {
    setBusy(true);
    void remove()
      .then(close, showFailure)
      .finally(() => setBusy(false));
  };
  const description = t(count > 0 ? 'foldersList.deleteDialogMoveDescription' : 'foldersList.deleteDialogEmpty', {
    count,
  });
  return (
    <Dialog open onOpenChange={close}>
      <DialogContent showCloseButton={false} className="max-w-[400px]">
        <DialogHeader className="pr-0">
          <DialogTitle>{t('list.deleteFolder', { name: folder.name })}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {count > 0 && (
          <Select
            aria-label={description}
            items={[{ value: NO_FOLDER, label: t('sessionMenu.noFolder') }, ...destinations]}
            value={destinationId}
            onValueChange={setDestinationId}
          />
        )}
        <DialogFooter>
          <Button variant="outline" onClick={close}>
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" disabled={isBusy} onClick={confirm}>
            {t('common.delete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
