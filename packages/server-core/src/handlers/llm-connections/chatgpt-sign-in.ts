import { randomUUID } from 'node:crypto';
import { exchangeChatGptTokens, prepareChatGptOAuth } from '@velto/shared/auth/chatgpt-oauth';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import type { ChatGptOAuthStart, ConnectionActionResult } from '@velto/shared/protocol/llm-connections';
import { messageOf } from '@velto/shared/utils/message-of';
import { engineError } from '@velto/shared/i18n/say';
import type { Logger } from '../../platform/types.ts';

/** As long as a user may need for the provider's pages, a second factor and a forgotten password. */
const CHATGPT_FLOW_TTL_MS = 15 * 60_000;

interface PendingFlow {
  flowId: string;
  codeVerifier: string;
  connectionSlug: string;
  ownerClientId: string;
  createdAt: number;
}

/** By the state that comes back with the code. */
const pendingChatGptFlows = new Map<string, PendingFlow>();

const hasExpired = (flow: PendingFlow) => Date.now() - flow.createdAt > CHATGPT_FLOW_TTL_MS;

/** The window opens the address: the server may run on another machine. */
export function startChatGptSignIn(ownerClientId: string, connectionSlug: string): ChatGptOAuthStart {
  for (const [state, flow] of pendingChatGptFlows) if (hasExpired(flow)) pendingChatGptFlows.delete(state);
  const { authUrl, state, codeVerifier } = prepareChatGptOAuth();
  const flowId = randomUUID();
  pendingChatGptFlows.set(state, { flowId, codeVerifier, connectionSlug, ownerClientId, createdAt: Date.now() });
  return { flowId, state, authUrl };
}

export function cancelChatGptSignIn(state: string): void {
  pendingChatGptFlows.delete(state);
}

export async function completeChatGptSignIn(
  clientId: string,
  answer: { flowId: string; code: string; state: string },
  logger: Logger,
): Promise<ConnectionActionResult> {
  const flow = pendingChatGptFlows.get(answer.state);
  if (!flow) throw new Error('Unknown or expired ChatGPT OAuth flow');
  if (flow.flowId !== answer.flowId) throw new Error('Flow ID mismatch');
  if (flow.ownerClientId !== clientId) throw engineError('engine.signIn.otherClient');
  // A code works once, whatever becomes of it.
  pendingChatGptFlows.delete(answer.state);
  if (hasExpired(flow)) throw new Error('ChatGPT OAuth flow expired');
  try {
    const tokens = await exchangeChatGptTokens(answer.code, flow.codeVerifier);
    await getCredentialManager().setLlmOAuth(flow.connectionSlug, tokens);
    logger.info(`[ChatGPT OAuth] Flow complete for ${flow.connectionSlug}`);
    return { success: true };
  } catch (error) {
    logger.error('[ChatGPT OAuth] Token exchange failed:', messageOf(error));
    return { success: false, error: messageOf(error, 'Token exchange failed') };
  }
}
