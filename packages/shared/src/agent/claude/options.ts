import { homedir } from 'node:os';
import { join } from 'node:path';
import { withoutOwnSecrets } from '@velto/session-tools-core/runtime/own-secrets';
import { getProxyEnvVars } from '../../config/proxy.ts';
import { is1MContextEnabled, isExtendedPromptCacheEnabled } from '../../interceptor-common.ts';
import { getShellSafetyEnv } from '../../permissions/gate/mode-shell-environment.ts';
import { ensureClaudeConfig } from './user-config.ts';

interface ClaudeDefaultOptions {
  env: Record<string, string>;
  pathToClaudeCodeExecutable?: string;
}

/** Builds of the command-line tool keep the executable in a folder of its version. */
declare const VELTO_AGENT_CLI_VERSION: string | undefined;

/** The Anthropic API or the connection's address, never Bedrock. */
const REMOVED = ['CLAUDE_CODE_USE_BEDROCK', 'AWS_BEARER_TOKEN_BEDROCK', 'ANTHROPIC_BEDROCK_BASE_URL'];

/** Some models have the long context without being asked, and only the second keeps a conversation below it. */
const STANDARD_CONTEXT = { CLAUDE_CODE_DISABLE_1M_CONTEXT: '1', CLAUDE_CODE_AUTO_COMPACT_WINDOW: '200000' };

let customExecutablePath: string | null = null;

export function setPathToClaudeCodeExecutable(path: string): void {
  customExecutablePath = path;
}

export const getPathToClaudeCodeExecutable = () => customExecutablePath;

/** A whole environment: the SDK adds nothing of this process's own. */
export function buildClaudeSubprocessEnv(envOverrides: Record<string, string> = {}): Record<string, string> {
  const isDebug = process.argv.includes('--debug') || process.env.VELTO_DEBUG === '1';
  const env: Record<string, string | undefined> = {
    ...withoutOwnSecrets(process.env),
    ...getProxyEnvVars(),
    ...getShellSafetyEnv(process.env),
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    // Otherwise the agent keeps its steps in files and offers no TodoWrite, whose calls tell us the whole list.
    CLAUDE_CODE_ENABLE_TASKS: '0',
    // A stop is through only when the executable says that it is idle.
    CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS: '1',
    ...envOverrides,
    VELTO_DEBUG: isDebug ? '1' : '0',
    ...(is1MContextEnabled() ? {} : STANDARD_CONTEXT),
    ...(isExtendedPromptCacheEnabled() ? { ENABLE_PROMPT_CACHING_1H: '1' } : { FORCE_PROMPT_CACHING_5M: '1' }),
  };
  for (const name of REMOVED) delete env[name];
  return Object.fromEntries(Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined));
}

function executablePath(): string | undefined {
  if (customExecutablePath) return customExecutablePath;
  if (typeof VELTO_AGENT_CLI_VERSION === 'undefined' || !VELTO_AGENT_CLI_VERSION) return undefined;
  const name = process.platform === 'win32' ? 'claude.exe' : 'claude';
  return join(homedir(), '.local/share/velto/versions', VELTO_AGENT_CLI_VERSION, 'claude-agent-sdk', name);
}

/** Every query starts from these; without a path the SDK finds its executable itself. */
export function getDefaultOptions(envOverrides?: Record<string, string>): ClaudeDefaultOptions {
  ensureClaudeConfig();
  const path = executablePath();
  return { env: buildClaudeSubprocessEnv(envOverrides), ...(path ? { pathToClaudeCodeExecutable: path } : {}) };
}
