import { randomBytes } from 'node:crypto';
import { placeOf } from '../workspaces/places.ts';
import { AUTOMATIONS_CONFIG_FILE } from './constants.ts';

export function resolveAutomationsConfigPath(workspaceRoot: string): string {
  return placeOf(workspaceRoot, AUTOMATIONS_CONFIG_FILE);
}

/** The identity of an automation, by which its history is found again. */
export function generateShortId(): string {
  return randomBytes(4).toString('hex');
}
