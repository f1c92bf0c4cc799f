import type { BackendConfig } from '../../backend/types.ts';

/**
 * The vendors' clients read these by themselves, whatever key and server they were given, and each version reads more.
 * Only the names of the deployments at Azure have no place in a connection.
 */
const VENDOR_VARIABLES = /^(?:ANTHROPIC|AZURE_OPENAI(?!_DEPLOYMENT)|GOOGLE_GENAI|GOOGLE_GEMINI|OPENAI)_/;

/** These would win over a connection's own cloud keys, or be mixed with them. */
const AWS_VARIABLES = /^AWS_(?:BEARER_TOKEN_BEDROCK|BEDROCK_SKIP_AUTH|PROFILE|SESSION_TOKEN)$/;

/** Only a connection that signs in through the environment speaks in the name of the user's shell. */
export function withoutShellAccount(env: NodeJS.ProcessEnv, authType: BackendConfig['authType']): NodeJS.ProcessEnv {
  if (authType === 'environment') return env;
  const isForeign = (name: string) =>
    VENDOR_VARIABLES.test(name) || (authType === 'iam_credentials' && AWS_VARIABLES.test(name));
  return Object.fromEntries(Object.entries(env).filter(([name]) => !isForeign(name)));
}

/** What commands need to run as in the user's shell instead of with the connection's account. Null takes one away. */
export function backToShell(shell: NodeJS.ProcessEnv, agent: NodeJS.ProcessEnv): Record<string, string | null> {
  const changed = Object.keys({ ...shell, ...agent }).filter((name) => shell[name] !== agent[name]);
  return Object.fromEntries(changed.map((name) => [name, shell[name] ?? null]));
}
