import { CLAUDE_ROUTING_ENV_KEYS } from '../../../config/llm/auth-env.ts';
import type { BackendConfig } from '../../backend/types.ts';

/** The vendors' clients read these by themselves, whatever key and server they were given. */
const ACCOUNT_ENV_KEYS = [
  ...CLAUDE_ROUTING_ENV_KEYS,
  'ANTHROPIC_OAUTH_TOKEN',
  // They count more than the connection's own address.
  'AZURE_OPENAI_BASE_URL',
  'AZURE_OPENAI_RESOURCE_NAME',
  'OPENAI_CUSTOM_HEADERS',
  'OPENAI_ORG_ID',
  'OPENAI_PROJECT_ID',
];

/** These would win over a connection's own cloud keys, or be mixed with them. */
const AWS_ACCOUNT_ENV_KEYS = ['AWS_BEARER_TOKEN_BEDROCK', 'AWS_BEDROCK_SKIP_AUTH', 'AWS_PROFILE', 'AWS_SESSION_TOKEN'];

/** Only a connection that signs in through the environment speaks in the name of the user's shell. */
export function withoutShellAccount(env: NodeJS.ProcessEnv, authType: BackendConfig['authType']): NodeJS.ProcessEnv {
  if (authType === 'environment') return env;
  const names = new Set([...ACCOUNT_ENV_KEYS, ...(authType === 'iam_credentials' ? AWS_ACCOUNT_ENV_KEYS : [])]);
  return Object.fromEntries(Object.entries(env).filter(([name]) => !names.has(name)));
}
