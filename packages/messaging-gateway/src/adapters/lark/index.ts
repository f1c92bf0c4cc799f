/*
 * Offers the Lark adapter's factory and its credential test to the loader.
 */
import type { BotAdapter } from '../contract.ts';
import { LarkAdapter } from './adapter.ts';

export { testCredentials } from './credentials.ts';

export const createAdapter = (): BotAdapter => new LarkAdapter();
