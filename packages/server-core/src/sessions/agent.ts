import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import type { WrittenMessage } from '@velto/shared/agent/backend/held-messages';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type {
  AbortReason,
  AgentAttachment,
  AgentEvent,
  AgentHostCallbacks,
  AgentSource,
  BrowserActionInfo,
  ChatOptions,
  PendingSourceActivationRestart,
  PostInitResult,
} from '@velto/shared/agent/backend/types';

interface TitleOptions {
  /** Name of the language to answer in; without one the language of the messages counts. */
  language?: string;
}

/** A type, not an interface: backends take it as a plain record. */
type RuntimeConfigUpdate = {
  model: string;
  miniModel?: string;
  providerType?: string;
  authType?: string;
  runtime?: Record<string, unknown>;
};

/** What the engine uses of an agent; every backend has it, the optional members only some. */
export interface SessionAgent extends AgentHostCallbacks {
  chat(message: string, attachments?: AgentAttachment[], options?: ChatOptions): AsyncIterable<AgentEvent>;
  isProcessing(): boolean;
  forceAbort(reason?: AbortReason): void;
  respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean): void;
  setModel(model: string): void;
  setThinkingLevel(level: ThinkingLevel): void;
  setPermissionMode(mode: PermissionMode): void;
  setAllSources(sources: AgentSource[]): void;
  setSourceServers(
    mcpServers: Record<string, unknown>,
    apiServers: Record<string, unknown>,
    intendedSlugs?: string[],
  ): void | Promise<void>;
  updateWorkingDirectory(path: string): void;
  getCurrentTurnUserMessage(): string | null;
  generateTitle(message: string, options?: TitleOptions): Promise<string | null>;
  regenerateTitle(messages: string[], lastReply: string, options?: TitleOptions): Promise<string | null>;
  runMiniCompletion(prompt: string): Promise<string | null>;
  dispose(): void;
  requestBrowserActionConfirmation?(action: BrowserActionInfo): Promise<boolean>;
  markSourceUnseen?(slug: string): void;
  /** Ends the turn after its running tools, so that its message can run again with the source. */
  setPendingSourceActivationRestart?(pending: PendingSourceActivationRestart): void;
  postInit?(): Promise<PostInitResult | void>;
  interruptForHandoff?(reason: AbortReason): void;
  redirect?(message: string): boolean;
  /** Gives back what `redirect` took and the model has not read yet. */
  takeSteering?(): string | undefined;
  /** The agent has gone on by itself, and nobody has read that turn yet. */
  hasUnpromptedTurn?(): boolean;
  followUnpromptedTurn?(): AsyncIterable<AgentEvent>;
  disposeForRestart?(): void | Promise<void>;
  updateRuntimeConfig?(update: RuntimeConfigUpdate): boolean | Promise<boolean>;
  updateSdkCwd?(path: string): void;
  /** Which of the user's messages the model has before it, however they ended. */
  findHeldMessages?(messages: WrittenMessage[]): Promise<Set<WrittenMessage>>;
  /** Starts the process behind the agent ahead of its next turn. */
  startProcess?(): Promise<void>;
  /** Ends the process behind an agent at rest, unless it has background work; the next turn starts another. */
  releaseIdleProcess?(): void;
  stopTask?(taskId: string): Promise<void>;
  /** Ends all of them at once. Ended one by one, each would set the agent to work again. */
  stopSubagents?(): void;
  getSdkSlashCommands?(): string[];
  getSdkSkills?(): string[];
  ensureBranchReady?(): Promise<void>;
}
