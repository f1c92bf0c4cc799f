import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { MEANS_OWN_SESSION, type EngineServices } from '@velto/session-tools-core/engine-services';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import type { ConfigValidators, SessionToolCallbacks, SessionToolContext } from '@velto/session-tools-core/types';
import { validateAutomations } from '../../automations/validation.ts';
import { loadPreferences, updatePreferences } from '../../config/preferences/preferences.ts';
import { validateAll } from '../../config/validators/all.ts';
import { validateConfig, validatePreferences } from '../../config/validators/app-config.ts';
import { validateAllPermissions, validateSourcePermissions } from '../../config/validators/permissions.ts';
import { validateSkill } from '../../config/validators/skills.ts';
import { validateAllSources, validateSource } from '../../config/validators/sources.ts';
import { validateStatuses } from '../../config/validators/statuses.ts';
import { validateToolIcons } from '../../config/validators/tool-icons.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../../sessions/paths.ts';
import { isIconUrl } from '../../icons/constants.ts';
import { loadSourceConfig } from '../../sources/storage.ts';
import { createLogger } from '../../utils/debug.ts';
import { requireWorkspacePresent } from '../../utils/disk/workspace-presence.ts';
import { CONFIG_DIR, expandPath } from '../../utils/paths.ts';
import { getSessionScopedToolCallbacks } from '../session-callback-registry.ts';
import { createSourceServices } from './source-services.ts';

const log = createLogger('claude-context');

const validators: ConfigValidators = {
  validateConfig,
  validateSource,
  validateAllSources,
  validateStatuses,
  validatePreferences,
  validatePermissions: (root, slug) => (slug ? validateSourcePermissions(root, slug) : validateAllPermissions(root)),
  validateAutomations,
  validateToolIcons,
  validateAll: (root) => validateAll(root, root),
  validateSkill,
};

interface SessionToolContextOptions extends SessionToolCallbacks {
  sessionId: string;
  workspacePath: string;
}

/** A model names the path, and a device or a pipe has no end: reading it would halt every window. */
function regularFile(path: string): string {
  const file = fileForModel(path);
  if (!statSync(file).isFile()) throw new Error('not a regular file');
  return file;
}

/** The way into the system that the tools of one session get, whatever backend runs them. */
export function createClaudeContext(options: SessionToolContextOptions): SessionToolContext {
  const { sessionId, workspacePath, onPlanSubmitted, onAuthRequest, onQuestionAsked } = options;
  return {
    sessionId,
    workspacePath,
    get sourcesPath() {
      return join(this.workspacePath, 'sources');
    },
    get skillsPath() {
      return join(this.workspacePath, 'skills');
    },
    plansFolderPath: getSessionPlansPath(workspacePath, sessionId),
    sessionPath: getSessionPath(workspacePath, sessionId),
    get dataPath() {
      // Who asks for this folder writes to it, and would make it anew while its drive is away.
      requireWorkspacePresent(workspacePath);
      return getSessionDataPath(workspacePath, sessionId);
    },
    callbacks: { onPlanSubmitted, onAuthRequest, onQuestionAsked },
    fs: {
      exists: existsSync,
      readFile: (path) => readFileSync(regularFile(path), 'utf8'),
      readFileBuffer: (path) => readFileSync(regularFile(path)),
      writeFile: (path, content) => writeFileSync(path, content),
      isDirectory: (path) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false,
      readdir: (path) => readdirSync(path),
      stat: (path) => statSync(path),
    },
    validators,
    ...createSourceServices(workspacePath),
    loadSourceConfig: (slug) => loadSourceConfig(workspacePath, slug),
    expandPath,
    isIconUrl,
    deriveServiceUrl({ type, api, mcp }) {
      const address = type === 'api' ? api?.baseUrl : type === 'mcp' ? mcp?.url : undefined;
      const url = address ? URL.parse(address) : null;
      return url && `${url.protocol}//${url.hostname}`;
    },
    updatePreferences(changes) {
      const { notes } = loadPreferences();
      updatePreferences(changes);
      return changes.notes ? notes : undefined;
    },
    submitFeedback(feedback) {
      const folder = join(CONFIG_DIR, 'feedback');
      const path = join(folder, `${feedback.id}.json`);
      mkdirSync(folder, { recursive: true });
      writeFileSync(path, JSON.stringify(feedback, null, 2));
      log.debug(`Developer feedback written to ${path}`);
    },
  };
}

/**
 * Looked up at every use: the engine registers its functions again with each new agent, and a function that was kept
 * from before would speak for the old one.
 */
export function attachSessionSelfManagementBindings(context: SessionToolContext, sessionId: string): void {
  for (const [member, meansOwnSession] of Object.entries(MEANS_OWN_SESSION)) {
    const field = `${member as keyof EngineServices}Fn` as const;
    Object.defineProperty(context, member, {
      enumerable: true,
      configurable: true,
      get() {
        const use = getSessionScopedToolCallbacks(sessionId)?.[field] as ((...args: unknown[]) => unknown) | undefined;
        if (!use || !meansOwnSession) return use;
        return (id?: string | null, ...rest: unknown[]) => use(id ?? sessionId, ...rest);
      },
    });
  }
}
