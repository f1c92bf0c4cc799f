/*
 * Creates a session that branches off an existing one at a given message, then navigates to it.
 * The connection, model, permission mode, working directory and sources are carried over. A
 * failure while creating or navigating is caught and passed to `failWith`.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { Session } from '../../../../shared/types.ts';
import type { AppShellContextType } from '../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';
import { failWith } from '../../ui/show-failure.ts';

export interface BranchOptions {
  newPanel?: boolean;
}

/**
 * Only an absent option means a new panel; an explicit `false` is kept.
 */
export const resolveBranchNewPanelOption = (options?: BranchOptions): boolean => options?.newPanel ?? true;

/** Opens a new chat that knows the conversation up to this message, on the same backend. */
export async function branchFrom(
  session: Session,
  messageId: string,
  createSession: AppShellContextType['onCreateSession'],
  options?: BranchOptions,
): Promise<void> {
  const { llmConnection, model, permissionMode, workingDirectory, enabledSourceSlugs } = session;
  const inherited = { llmConnection, model, permissionMode, workingDirectory, enabledSourceSlugs };
  // With `||`, an empty name becomes the untitled text too.
  const name = i18n.t('chat.branchOf', { name: session.name || i18n.t('common.untitled') });
  try {
    const origin = { branchFromSessionId: session.id, branchFromMessageId: messageId };
    const { id } = await createSession(session.workspaceId, { ...inherited, ...origin, name });
    // The route needs the id that `createSession` answers with, so nothing opens before the
    // session exists.
    navigate(routes.view.allSessions(id), { newPanel: resolveBranchNewPanelOption(options) });
  } catch (failure) {
    failWith(i18n.t('toast.couldNotCreateBranch'))(failure);
  }
}
