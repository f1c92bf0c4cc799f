import type { StoredAttachment } from '@velto/core/index';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SendMessageOptions, SendMessageResult, SessionEvent } from '@velto/shared/protocol/sessions';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

export interface SendArguments {
  sessionId: string;
  message: string;
  attachments?: AgentAttachment[] | null;
  storedAttachments?: StoredAttachment[] | null;
  options?: SendMessageOptions | null;
}

/** Answers as soon as the message is stored; the turn goes on and reports by events. */
export function sendMessage(
  server: Pick<RpcServer, 'push'>,
  { sessionManager, platform }: HandlerDeps,
  { clientId }: RequestContext,
  { sessionId, message, attachments, storedAttachments, options }: SendArguments,
): Promise<SendMessageResult> {
  if (typeof message !== 'string') return Promise.reject(new Error('A message must be text'));
  const { promise, resolve, reject } = Promise.withResolvers<SendMessageResult>();
  let isAccepted = false;
  const onAck = (messageId: string) => {
    isAccepted = true;
    resolve({ accepted: true, messageId });
  };
  const pushToCaller = (event: SessionEvent) =>
    server.push(RPC_CHANNELS.sessions.EVENT, { to: 'client', clientId }, event);

  sessionManager.sendMessage(sessionId, message, attachments, storedAttachments, options, onAck).then(
    () => reject(new Error('sendMessage completed without persisting a user message')),
    (error: unknown) => {
      platform.logger.error('Error in sendMessage:', error);
      if (!isAccepted) return reject(error);
      pushToCaller({ type: 'error', sessionId, error: error instanceof Error ? error.message : 'Unknown error' });
      pushToCaller({ type: 'complete', sessionId });
    },
  );
  return promise;
}
