/*
 * Gives out the Telegram adapter as a ForumAdapter, beside its credential test.
 */
import type { ForumAdapter } from '../contract.ts';
import { TelegramAdapter } from './telegram-adapter.ts';

export { testCredentials } from './test-credentials.ts';

export const createAdapter = (): ForumAdapter => new TelegramAdapter();
