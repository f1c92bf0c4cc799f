/*
 * Connects the deletion dialog to the app's data. A project placed in projectDeletionAtom opens
 * the dialog with the number of its visible chats and the other projects as destinations. After a
 * confirmation the deletion runs in the background, and either a success toast or a failure
 * message follows.
 */
import { useAtom, useAtomValue, useStore } from 'jotai';
import { useTranslation } from 'react-i18next';
import { projectsAtom } from '../../../atoms/entities/workspace-entities.ts';
import { focusedPanelRouteAtom } from '../../../atoms/panel-stack.ts';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { projectDeletionAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';
import { failWith } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import { deleteProject, type DeleteProjectAction } from './delete-project.ts';
import { DeleteProjectDialog } from './DeleteProjectDialog.tsx';

export function ProjectDeletionHost() {
  const { t } = useTranslation();
  // The store is read directly in leave, so the route is the one in view when the deletion ends,
  // not the one from the render.
  const store = useStore();
  const { activeWorkspaceId } = useAppShellContext();
  const [target, setTarget] = useAtom(projectDeletionAtom);
  const sessions = useAtomValue(sessionMetaMapAtom);
  const projects = useAtomValue(projectsAtom);
  if (!target) return null;
  const { id, slug, name } = target;
  // The steps of flows belong to their runs: nobody sees them among the project's chats, or means to delete them.
  const chats = [...sessions.values()].filter(({ projectId, hidden }) => projectId === id && !hidden);
  const sessionIds = chats.map((chat) => chat.id);

  const leave = () => {
    toast.success(t('projectsList.deleted', { name }));
    // Only a panel that still shows the deleted project is sent to the project list. A user who
    // has moved on meanwhile stays put.
    if (store.get(focusedPanelRouteAtom) === routes.view.projects(slug)) navigate(routes.view.projects());
  };
  const confirm = (action: DeleteProjectAction) => {
    // Closes the dialog before the work starts. The id, slug, name and chats were taken from the
    // target during the render, so clearing it doesn't affect the running deletion.
    setTarget(null);
    deleteProject(activeWorkspaceId, slug, sessionIds, action).then(leave, failWith(t('projectsList.deleteFailed')));
  };
  return (
    <DeleteProjectDialog
      key={id}
      projectName={name}
      chatCount={sessionIds.length}
      destinations={projects.map(({ config }) => config).filter((other) => other.id !== id)}
      onCancel={() => setTarget(null)}
      onConfirm={confirm}
    />
  );
}
