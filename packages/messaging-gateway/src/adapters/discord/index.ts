/*
 * Gives the Discord adapter through a factory, beside its credential check.
 */
import type { BotAdapter } from '../contract.ts';
import { DiscordAdapter } from './adapter.ts';

export { testCredentials } from './credentials.ts';

export const createAdapter = (): BotAdapter => new DiscordAdapter();
