import { existsSync, statSync } from 'node:fs';
import { debug } from '../../../utils/debug.ts';
import type { RecoveryMessage } from '../../backend/types.ts';
import { generateConversationSummary } from '../../conversation/conversation-summary.ts';

/** Where a branch continues its parent's conversation; null once it has one of its own. */
export interface BranchFork {
  sdkSessionId: string;
  cwd: string | null;
  /** The message after which the branch begins. */
  turnId: string | null;
}

const isDirectory = (path: string) => existsSync(path) && statSync(path).isDirectory();

/** The first folder that exists; the last candidate even when it doesn't. */
export function firstDirectory(candidates: (string | null | undefined)[], fallback: string): string {
  const found = [...candidates, fallback].find((path) => path && isDirectory(path));
  if (!found) debug('[ClaudeAgent] No cwd candidate exists; falling back to workspaceRootPath anyway', candidates);
  return found ?? fallback;
}

/** The parent ran in a folder that isn't on this machine. */
export const isForkUnavailable = (fork: BranchFork | null) => Boolean(fork?.cwd && !isDirectory(fork.cwd));

/** The raw transcript could fill the whole context window. */
export async function generateBranchFallbackContext(
  messages: RecoveryMessage[] | undefined,
  complete: (prompt: string) => Promise<string | null>,
): Promise<string | null> {
  if (!messages?.length) return null;
  try {
    return await generateConversationSummary(messages, complete);
  } catch (error) {
    debug('[ClaudeAgent] Branch fallback mini summary failed:', error);
    return null;
  }
}

export const withBranchSummary = (summary: string, message: string) =>
  [
    '<branch_context_summary>',
    'This is a branched conversation. The SDK-level fork is unavailable on this machine; here is a summary of the parent conversation:',
    '',
    summary,
    '</branch_context_summary>',
    '',
    message,
  ].join('\n');
