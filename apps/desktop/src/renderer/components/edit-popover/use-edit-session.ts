import { getMiniModel, resolveEffectiveConnectionSlug } from '@velto/shared/config/llm-connections';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { useRef, useState } from 'react';
import { useAppShellContext, useSession } from '../../context/AppShellContext.tsx';
import type { EditPrompt } from './edit-prompt.ts';

/** These stand for the small model of whichever connection answers. */
const SMALL_MODELS = new Set([undefined, 'fast', 'haiku']);

/** The hidden chat behind one popover, made by its first message. */
export function useEditSession(options: CreateSessionOptions) {
  const shell = useAppShellContext();
  const [sessionId, setSessionId] = useState('');
  const session = useSession(sessionId);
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
    creation.current ??= create();
    const id = await creation.current.catch((error: unknown) => {
      creation.current = undefined;
      throw error;
    });
    void shell.onSendMessage(id, prompt, undefined, undefined, badges);
  };
  /** A running edit is kept, and is there again at the next opening. */
  const forgetIfDone = () => {
    if (!session || session.isProcessing) return;
    creation.current = undefined;
    setSessionId('');
  };
  return { session, model, send, forgetIfDone };
}
