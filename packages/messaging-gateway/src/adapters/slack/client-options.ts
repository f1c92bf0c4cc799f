import { LogLevel, type Logger, type WebClientOptions } from '@slack/web-api';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { REQUEST_TIMEOUT_MS } from '../socket/socket-adapter.ts';
import { slackApiUrl } from './credentials.ts';

/** The library would write to the console; whatever matters reaches us as an error or an event. */
export const noLibraryLog: Logger = {
  debug() {},
  info() {},
  warn() {},
  error() {},
  setLevel() {},
  setName() {},
  getLevel: () => LogLevel.ERROR,
};

/** Trying again is left to the callers: the library's own way holds one call for half an hour. */
export const clientOptions = (endpoints?: MessagingEndpoints): WebClientOptions => ({
  slackApiUrl: slackApiUrl(endpoints),
  logger: noLibraryLog,
  timeout: REQUEST_TIMEOUT_MS,
  retryConfig: { retries: 0 },
  rejectRateLimitedCalls: true,
});
