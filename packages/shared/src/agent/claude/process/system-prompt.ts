import { getCoAuthorPreference } from '../../../config/preferences/preferences.ts';
import { formatPreferencesForPrompt } from '../../../config/preferences/preferences-text.ts';
import {
  getSystemPrompt,
  prepareSystemPrompt,
  type DebugModeContext,
  type ProjectPromptContext,
} from '../../../prompts/system.ts';
import { isSessionToolOffered } from '../../session-tools/offered.ts';

interface Pinned {
  preferences: string;
  includeCoAuthoredBy: boolean;
  project: ProjectPromptContext | null;
}

interface PromptInputs {
  workspaceRootPath: string;
  workingDirectory: string;
  preset: string | undefined;
  debugMode: DebugModeContext | undefined;
  resolveProject(): ProjectPromptContext | null;
}

/** The system prompt of one conversation: pinned at its first turn, or the provider's cache of it would be lost. */
export class PinnedSystemPrompt {
  #pinned: Pinned | null = null;
  #isDriftTold = false;
  /** A new instruction file in the project must not change the prompt of a running conversation. */
  #texts = new Map<string, string>();

  async build(inputs: PromptInputs): Promise<string> {
    const key = JSON.stringify([inputs.workingDirectory, isSessionToolOffered('browser_tool')]);
    if (!this.#texts.has(key)) await prepareSystemPrompt(inputs.workingDirectory, inputs.preset);
    const text = this.#texts.get(key) ?? this.#write(inputs);
    this.#texts.set(key, text);
    return text;
  }

  #write(inputs: PromptInputs): string {
    this.#pinned ??= {
      preferences: formatPreferencesForPrompt(),
      includeCoAuthoredBy: getCoAuthorPreference(),
      project: inputs.resolveProject(),
    };
    const { preferences, includeCoAuthoredBy, project } = this.#pinned;
    return getSystemPrompt(
      preferences,
      inputs.debugMode,
      inputs.workspaceRootPath,
      inputs.workingDirectory,
      inputs.preset,
      'Claude Code',
      includeCoAuthoredBy,
      project,
    );
  }

  /** True once, when the user's preferences are no longer those of this conversation. */
  takeDriftNotice(): boolean {
    if (!this.#pinned || this.#isDriftTold) return false;
    this.#isDriftTold = formatPreferencesForPrompt() !== this.#pinned.preferences;
    return this.#isDriftTold;
  }

  reset(): void {
    this.#pinned = null;
    this.#isDriftTold = false;
    this.#texts.clear();
  }
}
