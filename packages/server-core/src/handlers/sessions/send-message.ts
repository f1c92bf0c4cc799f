import type { StoredAttachment } from '@velto/core/index';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { mentionedColleagues } from '@velto/shared/colleagues/briefings';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SendMessageOptions, SendMessageResult, SessionEvent } from '@velto/shared/protocol/sessions';
import { messageOf } from '@velto/shared/utils/message-of';
import { summonColleagues } from '../../air/summon.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

interface SendArguments {
  sessionId: string;
  message: string;
  attachments?: AgentAttachment[] | null;
  storedAttachments?: StoredAttachment[] | null;
  options?: SendMessageOptions | null;
}

/** By session: settles when the last message that waits for a colleague's setup is with the engine. */
const waiting = new Map<string, Promise<unknown>>();

/** Keeps a stop or a later message from overtaking one that waits. Where none does, it acts at once. */
export function afterWaitingMessages<T>(sessionId: string, act: () => Promise<T>): Promise<T> {
  return waiting.get(sessionId)?.then(act) ?? act();
}

/** Answers as soon as the message is stored; the turn goes on and reports by events. */
export async function sendMessage(
  server: Pick<RpcServer, 'push'>,
  deps: HandlerDeps,
  caller: RequestContext,
  send: SendArguments,
): Promise<SendMessageResult> {
  const { sessionManager } = deps;
  const { sessionId, message, options } = send;
  if (typeof message !== 'string') throw new Error('A message must be text');
  const workspace = mentionedColleagues(message).length > 0 && sessionManager.getSessionWorkspace(sessionId);
  if (!workspace) return afterWaitingMessages(sessionId, () => handOver(server, deps, caller, send));

  const summoned = afterWaitingMessages(sessionId, () =>
    summonColleagues(sessionManager, { sessionId, workspace, message }),
  );
  const handedOver = Promise.withResolvers<void>();
  waiting.set(sessionId, handedOver.promise);
  try {
    const { context } = await summoned;
    return handOver(server, deps, caller, { ...send, options: context ? { ...options, context } : options });
  } finally {
    if (waiting.get(sessionId) === handedOver.promise) waiting.delete(sessionId);
    handedOver.resolve();
  }
}

function handOver(
  server: Pick<RpcServer, 'push'>,
  { sessionManager, platform }: HandlerDeps,
  { clientId }: RequestContext,
  { sessionId, message, attachments, storedAttachments, options }: SendArguments,
): Promise<SendMessageResult> {
  const { promise, resolve, reject } = Promise.withResolvers<SendMessageResult>();
  let isAccepted = false;
  const onAck = (messageId: string) => {
    isAccepted = true;
    resolve({ accepted: true, messageId });
    // Here and not in the engine: a label can set off an automation, so only what the user wrote may give one.
    if (options?.hidden) return;
    sessionManager
      .labelSessionByRules(sessionId, message)
      .catch((error: unknown) => platform.logger.warn('Automatic labels were not applied:', error));
  };
  const pushToCaller = (event: SessionEvent) =>
    server.push(RPC_CHANNELS.sessions.EVENT, { to: 'client', clientId }, event);

  const own = { ...options, isFromUser: true };
  sessionManager.sendMessage(sessionId, message, attachments, storedAttachments, own, onAck).then(
    () => reject(new Error('sendMessage completed without persisting a user message')),
    (error: unknown) => {
      platform.logger.error('Error in sendMessage:', error);
      if (!isAccepted) return reject(error);
      pushToCaller({ type: 'error', sessionId, error: messageOf(error) });
      pushToCaller({ type: 'complete', sessionId });
    },
  );
  return promise;
}
