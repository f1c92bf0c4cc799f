/*
 * Asks what should become of a folder's chats and then deletes the folder. The folder to delete
 * comes from folderDeletionAtom, and setting that to null closes the dialog. A choice of
 * destination is offered only if the folder holds chats.
 */
import { useAtom, useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { foldersAtom } from '../../../atoms/entities/workspace-entities.ts';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { folderDeletionAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { DeleteHolderDialog } from '../../ui/delete-holder-dialog.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { forEachChat } from './delete-project.ts';

/** Deletes a folder of chats, after they have gone into another one or into none. */
export function DeleteFolderDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [folder, setFolder] = useAtom(folderDeletionAtom);
  const sessions = useAtomValue(sessionMetaMapAtom);
  const folders = useAtomValue(foldersAtom);
  if (!folder) return null;
  // Worked out on each render, so chats that come or go while the dialog is open change the count
  // and the list to move.
  const sessionIds = [...sessions.values()].filter(({ folderId }) => folderId === folder.id).map(({ id }) => id);
  const count = sessionIds.length;
  const others = folders.filter(({ id }) => id !== folder.id).map(({ id, name }) => ({ value: id, label: name }));
  const close = () => setFolder(null);
  const remove = async (folderId?: string) => {
    // The moves are awaited before the folder is deleted, so if they reject, the folder stays.
    // Without a chosen folder no chat is moved from here, and only the deletion is sent.
    if (folderId)
      await forEachChat(sessionIds, (id) => desktopApi().sessionCommand(id, { type: 'setFolderId', folderId }));
    await desktopApi().deleteFolder(activeWorkspaceId, folder.id);
  };
  // The same text serves as the dialog's description and as the label of the destination choice.
  const description = t(count > 0 ? 'foldersList.deleteDialogMoveDescription' : 'foldersList.deleteDialogEmpty', {
    count,
  });
  return (
    <DeleteHolderDialog
      title={t('list.deleteFolder', { name: folder.name })}
      description={description}
      destinations={count > 0 ? { label: description, nowhere: t('sessionMenu.noFolder'), others } : undefined}
      onDelete={(folderId) => remove(folderId).then(close, showFailure)}
      onClose={close}
    />
  );
}
