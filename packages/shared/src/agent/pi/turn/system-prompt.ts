import { getCoAuthorPreference } from '../../../config/preferences/preferences.ts';
import { getSystemPrompt } from '../../../prompts/system.ts';
import type { BackendConfig } from '../../backend/types.ts';
import { resolveProjectContext } from '../../conversation/project-context.ts';
import { joinParts } from './user-message.ts';

/**
 * Nothing else ends a command of this agent or moves it to the background: a server would hold up the turn for ever.
 */
const COMMANDS = `## Commands
Your answer waits until a command ends. Start servers and watchers in the background, with their output in a file, and give a \`timeout\` to any other command that may not end by itself.`;

/** Built anew for every turn. */
export function buildSystemPrompt(config: BackendConfig, workingDirectory: string, backendName: string): string {
  const { workspace, session, debugMode, systemPromptPreset } = config;
  const shared = getSystemPrompt(
    undefined,
    debugMode,
    workspace.rootPath,
    workingDirectory,
    systemPromptPreset,
    backendName,
    getCoAuthorPreference(),
    resolveProjectContext(workspace.rootPath, session?.projectId),
  );
  return joinParts([shared, COMMANDS]);
}
