/*
 * Gives out Slack's credential test and a new adapter per call.
 */
import type { BotAdapter } from '../contract.ts';
import { SlackAdapter } from './adapter.ts';

export { testCredentials } from './credentials.ts';

export const createAdapter = (): BotAdapter => new SlackAdapter();
