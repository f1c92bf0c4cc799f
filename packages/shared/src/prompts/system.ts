/*
 * Chooses and assembles the system prompt for a session. The preset decides first: two names lead
 * to short prompts, and any other value or none to the full one, which strings together the
 * assistant's text, preferences, project, debug mode and instruction files. The other modules
 * supply the parts, and some of their functions and types are passed on from here.
 */
import { formatPreferencesForPrompt } from '../config/preferences/preferences-text.ts';
import { getCoAuthorPreference } from '../config/preferences/preferences.ts';
import { debug } from '../utils/debug.ts';
import { getVeltoAssistantPrompt } from './assistant-prompt.ts';
import { getProjectContextFilesPrompt, prepareProjectContextFiles } from './context-files.ts';
import { formatDebugModeContext, type DebugModeContext } from './debug-mode.ts';
import { formatProjectContextForPrompt, type ProjectPromptContext } from './project-block.ts';
import { getAirBlockSystemPrompt, getMiniAgentSystemPrompt } from './short-prompts.ts';

export { getProjectContextFilesPrompt } from './context-files.ts';
export { type DebugModeContext } from './debug-mode.ts';
export { formatProjectContextForPrompt, type ProjectPromptContext } from './project-block.ts';

/** To be awaited before the next function, which otherwise holds up everybody while it looks through the project. */
export async function prepareSystemPrompt(workingDirectory: string, preset?: string): Promise<void> {
  // The short prompts list no instruction files, so a search would be wasted on them.
  if (preset !== 'air-block' && preset !== 'mini') await prepareProjectContextFiles(workingDirectory);
}

/** Equal inputs give the same bytes: the provider's cache of a conversation hangs on them. */
export function getSystemPrompt(
  pinnedPreferences: string | null | undefined,
  debugMode: DebugModeContext | undefined,
  workspaceRootPath: string,
  workingDirectory?: string,
  preset?: string,
  backendName?: string,
  includeCoAuthoredBy = getCoAuthorPreference(),
  project?: ProjectPromptContext | null,
): string {
  if (preset === 'air-block') return getAirBlockSystemPrompt();
  if (preset === 'mini') {
    debug('[getSystemPrompt] mini prompt for', workspaceRootPath);
    return getMiniAgentSystemPrompt(workspaceRootPath);
  }
  // Joined without a separator: each part brings its own line breaks, and an absent one is an
  // empty string that leaves no trace. Pinned preferences that are empty stay empty, because only
  // null or undefined falls back to the current ones.
  const prompt = [
    getVeltoAssistantPrompt(workspaceRootPath, backendName, includeCoAuthoredBy),
    pinnedPreferences ?? formatPreferencesForPrompt(),
    project ? formatProjectContextForPrompt(project) : '',
    debugMode?.enabled ? formatDebugModeContext(debugMode.logFilePath) : '',
    getProjectContextFilesPrompt(workingDirectory),
  ].join('');
  debug('[getSystemPrompt] full prompt length:', prompt.length);
  return prompt;
}
