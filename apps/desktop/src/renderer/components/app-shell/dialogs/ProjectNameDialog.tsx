/*
 * Asks for a project's name, either to rename the project given in projectNamingAtom or, if the
 * request has none, to create a new one. The same dialog serves both, with other texts and another
 * save.
 */
import { useAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { projectNamingAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { NameDialog } from '../../ui/name-dialog.tsx';

export function ProjectNameDialog() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const [request, setRequest] = useAtom(projectNamingAtom);
  const project = request?.project;
  const save = async (name: string) => {
    // The project is addressed by its present slug, and the view stays where it is.
    if (project) return void (await desktopApi().updateProject(activeWorkspaceId, project.slug, { name }));
    // The slug comes from the answer, so the new project can be opened only after the call
    // succeeds.
    const { slug } = await desktopApi().createProject(activeWorkspaceId, { name });
    return navigate(routes.view.projects(slug));
  };
  return (
    <NameDialog
      title={t(project ? 'common.rename' : 'projectsList.createDialogTitle')}
      confirmLabel={t(project ? 'common.save' : 'projectsList.createButton')}
      initialValue={project?.name}
      onSave={save}
      onClose={() => setRequest(null)}
    />
  );
}
