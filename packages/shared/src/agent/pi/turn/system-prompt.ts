import { getCoAuthorPreference } from '../../../config/preferences/preferences.ts';
import { getSystemPrompt } from '../../../prompts/system.ts';
import type { BackendConfig } from '../../backend/types.ts';
import { resolveProjectContext } from '../../conversation/project-context.ts';

/** Built anew for every turn. */
export function buildSystemPrompt(config: BackendConfig, workingDirectory: string, backendName: string): string {
  const { workspace, session, debugMode, systemPromptPreset } = config;
  return getSystemPrompt(
    undefined,
    debugMode,
    workspace.rootPath,
    workingDirectory,
    systemPromptPreset,
    backendName,
    getCoAuthorPreference(),
    resolveProjectContext(workspace.rootPath, session?.projectId),
  );
}
