/*
 * Assembles the pieces of context for a user message from the workspace, the session and the
 * options of the call. They fall into a volatile group, with time, session state and sources, and
 * a stable group, with workspace capabilities and working directory. Both groups read the current
 * configuration, which the setters replace between calls. Preferences are served separately and
 * pinned, so that their text stays the same until someone refreshes or clears it.
 */
import { formatPreferencesForPrompt } from '../../config/preferences/preferences-text.ts';
import type { Workspace } from '../../config/types.ts';
import { getDateTimeContext, getWorkingDirectoryContext } from '../../prompts/context.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../../sessions/paths.ts';
import { isLocalMcpEnabled } from '../../workspaces/settings.ts';
import type { AgentSession, RecoveryMessage } from '../backend/types.ts';
import { formatRecoveryContext } from './conversation-context.ts';
import { formatSessionState } from '../../permissions/mode-manager.ts';

/**
 * Everything is optional; the getters below supply the defaults, such as an empty root path and
 * the preset `default`.
 */
interface PromptBuilderConfig {
  workspace?: Pick<Workspace, 'rootPath'>;
  session?: Pick<AgentSession, 'id' | 'workingDirectory' | 'sdkCwd'>;
  debugMode?: { enabled: boolean; logFilePath?: string };
  systemPromptPreset?: string;
  isHeadless?: boolean;
}

interface ContextOptions {
  plansFolderPath?: string;
  dataFolderPath?: string;
}

/**
 * The context that goes with each user message. What changes from turn to turn must travel there and never in the
 * system prompt: one changed byte in that would cost the provider's cache of the whole history.
 */
export class PromptBuilder {
  /**
   * Replaced as a whole by the setters and never changed in place, so the object given by the
   * caller stays as it was.
   */
  #config: PromptBuilderConfig;
  #pinnedPreferencesPrompt: string | null = null;

  constructor(config: PromptBuilderConfig) {
    this.#config = config;
  }

  /**
   * Includes the volatile parts and so uses up the notice of a changed mode as well. Within a
   * turn, call either this or the two group methods, not both.
   */
  buildContextParts(options: ContextOptions = {}, sourceStateBlock?: string): string[] {
    return [...this.buildVolatileContextParts(options, sourceStateBlock), ...this.buildStableContextParts()];
  }

  /** Once per turn: it uses up the notice of a changed mode. */
  buildVolatileContextParts(options: ContextOptions = {}, sourceStateBlock?: string): string[] {
    const root = this.getWorkspaceRootPath();
    // Without a session the id comes from the clock, so the default plans and data paths differ
    // from one call to a later one.
    const sessionId = this.#config.session?.id ?? `temp-${Date.now()}`;
    const state = formatSessionState(sessionId, {
      plansFolderPath: options.plansFolderPath ?? getSessionPlansPath(root, sessionId),
      dataFolderPath: options.dataFolderPath ?? getSessionDataPath(root, sessionId),
      consumeModeChangeUserSignal: true,
    });
    return [getDateTimeContext(), state, ...(sourceStateBlock ? [sourceStateBlock] : [])];
  }

  buildStableContextParts(): string[] {
    // The working directory is an empty string when there is no session; the filter keeps it from
    // becoming an empty part.
    return [this.formatWorkspaceCapabilities(), this.getWorkingDirectoryContext()].filter(Boolean);
  }

  formatWorkspaceCapabilities(): string {
    const localMcp = isLocalMcpEnabled(this.getWorkspaceRootPath())
      ? 'enabled (stdio subprocess servers supported)'
      : 'disabled (only HTTP/SSE servers)';
    return `<workspace_capabilities>\nlocal-mcp: ${localMcp}\n</workspace_capabilities>`;
  }

  /**
   * Inside the method the bare name means the imported function, so this is no recursion.
   */
  getWorkingDirectoryContext(): string {
    const { session } = this.#config;
    if (!session) return '';
    // Without a chosen directory the session's own folder stands in, and the second argument of
    // the next call tells that it does.
    const directory = session.workingDirectory ?? getSessionPath(this.getWorkspaceRootPath(), session.id);
    return getWorkingDirectoryContext(directory, !session.workingDirectory, session.sdkCwd);
  }

  buildRecoveryContext(messages?: RecoveryMessage[]): string | null {
    return formatRecoveryContext(messages);
  }

  /** The text of the first call that gave one, until the pin is cleared. */
  formatPreferences(forceRefresh = false): string {
    // An empty text is not held: the next call formats the preferences again until there is
    // something to pin.
    if (this.#pinnedPreferencesPrompt && !forceRefresh) return this.#pinnedPreferencesPrompt;
    this.#pinnedPreferencesPrompt = formatPreferencesForPrompt();
    return this.#pinnedPreferencesPrompt;
  }

  clearPinnedPreferences(): void {
    this.#pinnedPreferencesPrompt = null;
  }

  /**
   * Neither this nor `setSession` touches the pinned preferences; only a forced refresh or
   * `clearPinnedPreferences` renews them.
   */
  setWorkspace(workspace: PromptBuilderConfig['workspace']) {
    this.#config = { ...this.#config, workspace };
  }

  setSession(session: PromptBuilderConfig['session']) {
    this.#config = { ...this.#config, session };
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspace?.rootPath ?? '';
  }

  isDebugMode(): boolean {
    return this.#config.debugMode?.enabled ?? false;
  }

  getSystemPromptPreset(): string {
    return this.#config.systemPromptPreset ?? 'default';
  }
}
