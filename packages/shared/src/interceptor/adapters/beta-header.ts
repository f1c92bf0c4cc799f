/*
 * Adds an entry to the comma-separated anthropic-beta header or filters one out, in both cases
 * returning a new plain record.
 */
import { headerPairs } from '../../utils/redact-secrets.ts';

const BETA_HEADER = 'anthropic-beta';

export function appendBetaHeader(headers: unknown, beta: string): Record<string, string> {
  const record = Object.fromEntries(headerPairs(headers));
  record[BETA_HEADER] = record[BETA_HEADER] ? `${record[BETA_HEADER]},${beta}` : beta;
  return record;
}

export function stripBetaHeader(headers: unknown, beta: string): Record<string, string> {
  const record = Object.fromEntries(headerPairs(headers));
  const betas = record[BETA_HEADER]?.split(',');
  // An absent header is not created, but one whose sole entry is removed stays with an empty
  // value.
  if (betas) record[BETA_HEADER] = betas.filter((item) => item.trim() !== beta).join(',');
  return record;
}
