import { desktopApi } from '../../../lib/desktop-api.ts';
import { deleteChat } from '../../../lib/sessions/delete-chat.ts';

export type DeleteProjectAction = { mode: 'unlink' | 'delete' } | { mode: 'move'; destinationProjectId: string };

/** Waits for all, so that nothing is still under way when the user is told, and then fails with the first failure. */
export async function forEachChat(
  sessionIds: readonly string[],
  act: (sessionId: string) => Promise<unknown>,
): Promise<void> {
  const results = await Promise.allSettled(sessionIds.map(act));
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
}

/** The project goes only once all its chats are where the user wants them. The server unbinds those that remain. */
export async function deleteProject(
  workspaceId: string,
  slug: string,
  sessionIds: readonly string[],
  action: DeleteProjectAction,
): Promise<void> {
  const api = desktopApi();
  if (action.mode === 'delete') await forEachChat(sessionIds, deleteChat);
  if (action.mode === 'move') {
    await forEachChat(sessionIds, (id) =>
      api.sessionCommand(id, { type: 'setProjectId', projectId: action.destinationProjectId }),
    );
  }
  await api.deleteProject(workspaceId, slug);
}
