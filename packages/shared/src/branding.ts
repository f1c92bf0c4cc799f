import { readEnv } from './utils/environment.ts';

/** A reserved name, which no one can register: without a service of our own, a share must not reach a stranger's. */
export const DEFAULT_VIEWER_URL = 'https://share.velto.example';

/** The service that stores shared sessions. */
export const VIEWER_URL: string = (readEnv('VELTO_VIEWER_URL')?.trim() || DEFAULT_VIEWER_URL).replace(/\/+$/, '');

/** The service that holds an existing share, also after the configured address has changed. */
export function shareOriginOf(link?: string | null): string {
  return link && URL.canParse(link) ? new URL(link).origin : VIEWER_URL;
}
