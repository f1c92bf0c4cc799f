/*
 * Layers proxy and shell-safety settings over the host's environment, from which the application's
 * own secrets are taken out.
 */
import { withoutOwnSecrets } from '@velto/session-tools-core/runtime/own-secrets';
import { getProxyEnvVars } from '../../config/proxy.ts';
import { getShellSafetyEnv } from '../../permissions/gate/mode-shell-environment.ts';

/** The whole environment of a program that runs a model's commands. */
export function buildProgramEnv(overrides: Record<string, string> = {}): NodeJS.ProcessEnv {
  const isDebug = process.argv.includes('--debug') || process.env.VELTO_DEBUG === '1';
  // Later entries win: overrides can replace a proxy or safety value, but not VELTO_DEBUG.
  return {
    ...withoutOwnSecrets(process.env),
    ...getProxyEnvVars(),
    ...getShellSafetyEnv(process.env),
    ...overrides,
    VELTO_DEBUG: isDebug ? '1' : '0',
  };
}
