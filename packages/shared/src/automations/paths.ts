import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { AUTOMATIONS_CONFIG_FILE } from './constants.ts';

export function resolveAutomationsConfigPath(workspaceRoot: string): string {
  return join(workspaceRoot, AUTOMATIONS_CONFIG_FILE);
}

/** The identity of an automation, by which its history is found again. */
export function generateShortId(): string {
  return randomBytes(4).toString('hex');
}
