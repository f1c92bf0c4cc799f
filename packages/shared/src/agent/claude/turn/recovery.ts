import { debug } from '../../../utils/debug.ts';
import type { BackendConfig } from '../../backend/types.ts';
import type { BaseAgent } from '../../base-agent.ts';
import type { ClaudeConversation } from '../process/conversation.ts';
import { generateBranchFallbackContext, withBranchSummary } from './branch.ts';

interface RecoveryHost {
  agent: Pick<BaseAgent, 'buildRecoveryContext' | 'clearSessionForRecovery' | 'runMiniCompletion'>;
  config: BackendConfig;
  conversation: ClaudeConversation;
  forget(): void;
}

interface Recovery {
  /** For the user. */
  notice: string;
  /** The user's message behind what the model has forgotten. */
  retry: string;
}

const restoring = (cause: string) => `${cause}, restoring context from history...`;

/** The SDK has lost the conversation, or the one that it branches from, so the model gets it told. */
export async function prepareRecovery(host: RecoveryHost, message: string, isPreSpawn: boolean): Promise<Recovery> {
  const { agent, config } = host;
  const { sessionId, fork } = host.conversation;
  const withHistory = () => `${agent.buildRecoveryContext() ?? ''}${message}`;
  if (!fork) {
    agent.clearSessionForRecovery();
    return { notice: restoring('The conversation could not be resumed'), retry: withHistory() };
  }
  debug('[ClaudeAgent] Recovering from stale branch fork', { isPreSpawn, sessionId, ...fork });
  host.forget();
  config.onBranchForkInvalidated?.();
  const complete = (prompt: string) => agent.runMiniCompletion(prompt);
  const summary = await generateBranchFallbackContext(config.getBranchFallbackMessages?.(), complete);
  return {
    notice: restoring(isPreSpawn ? 'Branch source unavailable on this machine' : 'Branch fork failed'),
    retry: summary ? withBranchSummary(summary, message) : withHistory(),
  };
}
