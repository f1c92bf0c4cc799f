import { getAirBlockSystemPrompt, getMiniAgentSystemPrompt } from './short-prompts.ts';
import { getVeltoAssistantPrompt } from './assistant-prompt.ts';

export { getAirBlockSystemPrompt, getMiniAgentSystemPrompt } from './short-prompts.ts';
export { getVeltoAssistantPrompt } from './assistant-prompt.ts';
export { getDateTimeContext, getWorkingDirectoryContext } from './context.ts';

/** The project that a session is bound to, as it was when its prompt was built. */
export interface ProjectPromptContext {
  name: string;
  description?: string;
  details?: string;
  assetsPath: string;
  assets: { filename: string; mimeType: string; sizeBytes: number }[];
  memoryPath: string;
  memoryContent?: string;
}

export interface DebugModeContext {
  enabled: boolean;
  logFilePath?: string;
}

/** Equal inputs give the same bytes: the provider's cache of a conversation hangs on them. */
export function getSystemPrompt(
  pinnedPreferences: string | undefined,
  _debugMode: DebugModeContext | undefined,
  workspaceRootPath: string,
  _workingDirectory?: string,
  preset?: string,
  backendName?: string,
  includeCoAuthoredBy = true,
  _project?: ProjectPromptContext,
): string {
  if (preset === 'air-block') return getAirBlockSystemPrompt();
  if (preset === 'mini') return getMiniAgentSystemPrompt(workspaceRootPath);
  return `${getVeltoAssistantPrompt(workspaceRootPath, backendName, includeCoAuthoredBy)}${pinnedPreferences ?? ''}`;
}
