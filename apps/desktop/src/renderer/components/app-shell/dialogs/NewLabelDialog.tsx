/*
 * Asks for a name and creates a label with it, below the parent that the request in newLabelAtom
 * may name. Closing the dialog clears the request.
 */
import { useAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { newLabelAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { NameDialog } from '../../ui/name-dialog.tsx';

export function NewLabelDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [request, setRequest] = useAtom(newLabelAtom);
  const create = async (name: string) => {
    const { id } = await desktopApi().createLabel(activeWorkspaceId, { name, parentId: request?.parentId });
    // Runs only after the label has been created, so whoever asked for it gets a real id to use.
    request?.onCreated?.(id);
  };
  return (
    <NameDialog
      title={t('sidebarMenu.addNewLabel')}
      initialValue={request?.name}
      onSave={create}
      onClose={() => setRequest(null)}
    />
  );
}
