/*
 * Opens the shared send dialog while a request stands in the atom and hands the chosen target to
 * sendResources. The boolean of that call goes back to SendDialog, and closing the dialog sets the
 * atom to null.
 */
import { useAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { sendResourceAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { sendResources } from './send-resources.ts';
import { SendDialog } from './SendDialog.tsx';

/** Copies sources, skills or automations into another workspace, local or remote. */
export function SendResourceToWorkspaceDialog() {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId } = useAppShellContext();
  const [request, setRequest] = useAtom(sendResourceAtom);
  // The hooks stand above this return because React needs the same ones in each render, with or
  // without a request.
  if (!request) return null;
  return (
    <SendDialog
      description={t('sendResource.description', { name: request.resourceLabel })}
      emptyText={t('sendResource.noWorkspaces')}
      targets={workspaces.filter(({ id }) => id !== activeWorkspaceId)}
      onSend={(target) => sendResources(activeWorkspaceId, request, target)}
      onClose={() => setRequest(null)}
    />
  );
}
