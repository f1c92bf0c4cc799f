import type { Colleague } from '@velto/shared/colleagues/types';
import { useStore } from 'jotai';
import { useTranslation } from 'react-i18next';
import { colleagueLists } from '../../atoms/entities/workspace-entities.ts';
import { focusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { useEntityList } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { queuePendingFocusForSession } from '../../lib/focus/focus-input.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { confirmDeletion } from '../ui/confirm.ts';
import { failWith } from '../ui/show-failure.ts';

/** Opens a new chat that is already briefed as the colleague. */
export async function openColleagueChat(workspaceId: string, colleagueId: string): Promise<void> {
  const { sessionId } = await desktopApi().startColleagueChat(workspaceId, colleagueId);
  navigate(routes.view.allSessions(sessionId));
}

/** The colleagues of a workspace, and what lists and pages do with them. Failures are told in a toast. */
export function useColleagues(workspaceId: string) {
  const { t } = useTranslation();
  const store = useStore();
  const [colleagues, load] = useEntityList(colleagueLists, workspaceId);
  // There is no form: all about a colleague is edited on its page.
  const hire = async () => {
    // Who types the name at once would press the button again with each blank.
    (document.activeElement as HTMLElement | null)?.blur();
    const { id } = await desktopApi().createColleague(workspaceId, { name: t('colleagues.newName'), role: '' });
    await load.refresh();
    queuePendingFocusForSession(id);
    navigate(routes.view.colleagues(id));
  };
  const letGo = async ({ id, name }: Colleague) => {
    if (!(await confirmDeletion(name))) return;
    await desktopApi().deleteColleague(workspaceId, id);
    if (store.get(focusedPanelRouteAtom) === routes.view.colleagues(id)) navigate(routes.view.colleagues());
  };
  return {
    colleagues,
    load,
    create: () => void hire().catch(failWith(t('colleagues.toastCreateFailed'))),
    startChat: ({ id }: Colleague) =>
      void openColleagueChat(workspaceId, id).catch(failWith(t('colleagues.toastChatFailed'))),
    remove: (colleague: Colleague) => void letGo(colleague).catch(failWith(t('colleagues.toastDeleteFailed'))),
  };
}
