import { isRecord } from '@velto/shared/utils/is-record';

const RATE_LIMIT = /\b429\b|too many requests|rate.?limit/i;
/** A request that is never answered is aborted. */
const LOST_CONNECTION =
  /fetch failed|network|socket|timed? ?out|was aborted|answer in time|not connected|Slack closed|ECONN|EPIPE|EAI_AGAIN|ENOTFOUND|E(HOST|NET)UNREACH/i;
/** Statuses of a server, or of the one before it, that is down for now; and Slack's and Lark's own words for it. */
const SERVER_DOWN = /\b5(0[0234]|2[0-7]|30)\b|(internal|fatal)_error|service_unavailable|system busy/;

/** Libraries wrap what really happened, each in its own field. */
function describe(error: unknown, depth = 0): string {
  if (!isRecord(error) || depth > 3) return '';
  const inner = error.cause ?? error.error ?? error.original;
  return [error.message, error.code, error.status, describe(inner, depth + 1)].join(' ');
}

export const isRateLimit = (error: unknown): boolean => RATE_LIMIT.test(describe(error));

/** Whether the same call may well succeed a little later. */
export const isPassing = (error: unknown): boolean =>
  [RATE_LIMIT, LOST_CONNECTION, SERVER_DOWN].some((pattern) => pattern.test(describe(error)));

/** How long the platform asked us to wait. */
export function retryAfterMs(error: unknown): number | undefined {
  if (isRecord(error) && typeof error.retryAfterMs === 'number') return error.retryAfterMs;
  const seconds = /retry after (\d+)/i.exec(describe(error))?.[1];
  return seconds === undefined ? undefined : Number(seconds) * 1000;
}
