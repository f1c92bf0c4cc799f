/*
 * Derives feature switches from environment variables. A getter calls its function, which sends
 * the variable's text and a fallback through one parser; for developer feedback, the fallback
 * itself depends on the runtime mode.
 */
import { readEnv } from './utils/environment.ts';

const ON = new Set(['1', 'true', 'yes', 'on']);
const OFF = new Set(['0', 'false', 'no', 'off']);

/**
 * A text in neither set counts as not given: " Yes " is on, "2" gives the fallback, and "off" wins
 * over a fallback of true.
 */
export function parseFlag(text: string | undefined, fallback: boolean): boolean {
  const value = text?.trim().toLowerCase() ?? '';
  return ON.has(value) || (!OFF.has(value) && fallback);
}

const readFlag = (name: string, fallback: boolean): boolean => parseFlag(readEnv(name), fallback);

export function isDevRuntime(): boolean {
  // `VELTO_DEBUG` has to be exactly "1"; "true" is not enough here.
  const mode = readEnv('NODE_ENV')?.toLowerCase();
  return mode === 'development' || mode === 'dev' || readEnv('VELTO_DEBUG') === '1';
}

export function isDeveloperFeedbackEnabled(): boolean {
  return readFlag('VELTO_FEATURE_DEVELOPER_FEEDBACK', isDevRuntime());
}

export function isVeltoAgentsCliEnabled(): boolean {
  return readFlag('VELTO_FEATURE_VELTO_AGENTS_CLI', false);
}

export function isEmbeddedServerEnabled(): boolean {
  return readFlag('VELTO_FEATURE_EMBEDDED_SERVER', false);
}

/** Read at each access, so a changed environment counts at once. */
export const FEATURE_FLAGS = {
  fastMode: false as boolean,
  get developerFeedback() {
    return isDeveloperFeedbackEnabled();
  },
  get veltoAgentsCli() {
    return isVeltoAgentsCliEnabled();
  },
  get embeddedServer() {
    return isEmbeddedServerEnabled();
  },
};
