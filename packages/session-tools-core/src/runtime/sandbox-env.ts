import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { withoutOwnSecrets } from './own-secrets.ts';

const MODEL_PROVIDERS = (
  'AI_GATEWAY ANT_LING AZURE_OPENAI BASETEN CEREBRAS CLOUDFLARE CURSOR DEEPSEEK FIREWORKS GEMINI GOOGLE_CLOUD ' +
  'GROQ KIMI META MINIMAX MINIMAX_CN MISTRAL MOONSHOT NVIDIA OPENCODE OPENROUTER TOGETHER XAI XIAOMI ZAI'
).split(' ');

/** Credentials of the host that no script and no local server of a source inherits. */
export const BLOCKED_ENV_VARS: readonly string[] = [
  'ANTHROPIC_API_KEY',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'AWS_ACCESS_KEY_ID',
  'AWS_SECRET_ACCESS_KEY',
  'AWS_SESSION_TOKEN',
  'GITHUB_TOKEN',
  'GH_TOKEN',
  'OPENAI_API_KEY',
  'GOOGLE_API_KEY',
  'STRIPE_SECRET_KEY',
  'NPM_TOKEN',
  'GOOGLE_OAUTH_CLIENT_SECRET',
  'SLACK_OAUTH_CLIENT_SECRET',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_OAUTH_TOKEN',
  'AWS_BEARER_TOKEN_BEDROCK',
  'COPILOT_GITHUB_TOKEN',
  'HF_TOKEN',
  ...MODEL_PROVIDERS.map((provider) => `${provider}_API_KEY`),
];

const TEMPORARY_FOLDERS = { TMPDIR: '.tmp', TMP: '.tmp', TEMP: '.tmp' };
const PYTHON_FOLDERS = { UV_CACHE_DIR: '.uv-cache', XDG_CACHE_HOME: '.cache', PYTHONPYCACHEPREFIX: '.pycache' };

export function createSanitizedEnv(baseEnv: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const env = withoutOwnSecrets(baseEnv);
  for (const name of BLOCKED_ENV_VARS) delete env[name];
  return env;
}

/**
 * Temporary files and caches go into the data folder, since an isolated script can write nowhere else. One that isn't
 * isolated keeps away from those caches: it would run the compiled code that an isolated one has left there.
 */
export function createScriptRuntimeEnv(
  { language, dataDir, isIsolated = true }: { language: string; dataDir: string; isIsolated?: boolean },
  baseEnv: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const env = createSanitizedEnv(baseEnv);
  // On Windows Python would read and write files and print in the code page of the user's country.
  if (language === 'python3') env.PYTHONUTF8 = '1';
  const folders = { ...TEMPORARY_FOLDERS, ...(isIsolated && language === 'python3' ? PYTHON_FOLDERS : {}) };
  for (const [variable, name] of Object.entries(folders)) {
    const folder = resolve(dataDir, name);
    mkdirSync(folder, { recursive: true });
    env[variable] = folder;
  }
  return env;
}
