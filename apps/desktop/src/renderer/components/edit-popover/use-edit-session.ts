import { getMiniModel, resolveEffectiveConnectionSlug } from '@velto/shared/config/llm/llm-connections';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { useAtom } from 'jotai';
import { useRef } from 'react';
import type { Session } from '../../../shared/types.ts';
import { persistedAtom } from '../../atoms/persisted.ts';
import { useAppShellContext, useSession } from '../../context/AppShellContext.tsx';
import { useIsLoaded, useLoadedMessages } from '../../hooks/use-loaded-messages.ts';
import type { EditPrompt } from './edit-prompt.ts';

/** Names that stand for the small model of whichever connection answers. */
const SMALL_MODELS = new Set([undefined, 'fast', 'haiku']);

/**
 * By what is edited. Nothing else leads to a hidden chat, so one that still works or asks must outlive its page, and
 * also the application: a message that waits in it goes out once it is loaded again.
 */
const editSessionsAtom = persistedAtom<Record<string, string>>('edit-sessions', {});

/** A sign-in or a question ends the turn, and yet the edit goes on once it is answered. */
function waitsForUser({ messages }: Session): boolean {
  const lastTurn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  return lastTurn.some(({ authStatus, questionStatus }) => authStatus === 'pending' || questionStatus === 'pending');
}

/** The hidden chat behind one popover, made by its first message. The subject also names the draft before it. */
export function useEditSession(subject: string, options: CreateSessionOptions) {
  const shell = useAppShellContext();
  const [sessionIds, setSessionIds] = useAtom(editSessionsAtom);
  // No event of another workspace's chat reaches this window.
  const key = `${shell.activeWorkspaceId} ${subject}`;
  const sessionId = sessionIds[key] ?? '';
  const setSessionId = (id: string) => setSessionIds((known) => ({ ...known, [key]: id }));
  const session = useSession(sessionId);
  useLoadedMessages(sessionId);
  const isLoaded = useIsLoaded(sessionId);
  // Shared, so that two quick messages make one chat.
  const creation = useRef<Promise<string>>(undefined);

  const slug = resolveEffectiveConnectionSlug(undefined, shell.workspaceDefaultLlmConnection, shell.llmConnections);
  const connection = shell.llmConnections.find((known) => known.slug === slug);
  const model = SMALL_MODELS.has(options.model) ? connection && getMiniModel(connection) : options.model;

  const create = async () => {
    const systemPromptPreset = options.systemPromptPreset ?? 'mini';
    const { id } = await shell.onCreateSession(shell.activeWorkspaceId, {
      ...options,
      model,
      systemPromptPreset,
      hidden: true,
    });
    setSessionId(id);
    return id;
  };
  const send = async ({ prompt, badges }: EditPrompt) => {
    const id = session?.id ?? (await (creation.current ??= create().finally(() => (creation.current = undefined))));
    void shell.onSendMessage(id, prompt, undefined, undefined, badges);
  };
  // What it waits for is in its messages.
  const isUnfinished = Boolean(session && (!isLoaded || session.isProcessing || waitsForUser(session)));
  /** An unfinished edit is kept, and is there again at the next opening. */
  const forgetIfDone = () => {
    if (!session || isUnfinished) return;
    // Words that were not sent begin the next one.
    shell.onInputChange(subject, shell.getDraft(session.id));
    shell.onInputChange(session.id, '');
    setSessionId('');
  };
  return { session, model, isUnfinished, send, forgetIfDone };
}
