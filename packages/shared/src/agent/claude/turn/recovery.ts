/*
 * Prepares another attempt at a message once the conversation behind it is gone, with a notice for
 * the user and a prompt that carries the history. An ordinary conversation gets the recovery
 * context; a branch gets a summary of its fallback messages, or that same context when no summary
 * comes about.
 */
import { type EngineText, say } from '../../../i18n/say.ts';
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
  notice: EngineText;
  /** The user's message behind what the model has forgotten. */
  retry: string;
}

/** The SDK has lost the conversation, or the one that it branches from, so the model gets it told. */
export async function prepareRecovery(host: RecoveryHost, message: string, isPreSpawn: boolean): Promise<Recovery> {
  const { agent, config } = host;
  const { sessionId, fork } = host.conversation;
  // A function, so that the context is built only where it is used. Without one the message goes
  // alone.
  const withHistory = () => `${agent.buildRecoveryContext() ?? ''}${message}`;
  if (!fork) {
    agent.clearSessionForRecovery();
    return { notice: say('engine.notice.notResumed'), retry: withHistory() };
  }
  debug('[ClaudeAgent] Recovering from stale branch fork', { isPreSpawn, sessionId, ...fork });
  // The fork was read from the conversation beforehand, so the check above and the log don't
  // depend on what is forgotten here.
  host.forget();
  config.onBranchForkInvalidated?.();
  const complete = (prompt: string) => agent.runMiniCompletion(prompt);
  const summary = await generateBranchFallbackContext(config.getBranchFallbackMessages?.(), complete);
  return {
    notice: say('engine.notice.restoring', {
      reason: isPreSpawn ? say('engine.branchSourceMissing.title') : say('engine.notice.branchFailed'),
    }),
    retry: summary ? withBranchSummary(summary, message) : withHistory(),
  };
}
