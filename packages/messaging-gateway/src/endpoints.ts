import { attempt } from '@velto/core/attempt';
import { isLoopbackHost } from '@velto/shared/utils/network/loopback';

/** Other addresses for the platforms' servers: each a root without a closing slash, as `http://127.0.0.1:4000`. */
export interface MessagingEndpoints {
  /** Methods at `/bot<token>/…`, files at `/file/bot<token>/…`. */
  telegram?: string;
  /** The REST API at `/api/v10/…`. */
  discord?: string;
  /** Methods at `/api/…`. */
  slack?: string;
  /** The open platform at `/open-apis/…`, for both regions. */
  lark?: string;
}

/**
 * Reads `VELTO_MESSAGING_ENDPOINTS`, a JSON object of the shape above. Only loopback addresses count: tokens are sent
 * there, and a variable must not be enough to have them sent to another machine.
 */
export function parseEndpoints(json: string | undefined): MessagingEndpoints {
  const endpoints: MessagingEndpoints = {};
  const given = parseObject(json);
  for (const platform of ['telegram', 'discord', 'slack', 'lark'] as const) {
    const url = URL.parse(String(given[platform]));
    if (url && isLoopbackHost(url.hostname)) endpoints[platform] = url.href.replace(/\/$/, '');
  }
  return endpoints;
}

function parseObject(json = '{}'): Record<string, unknown> {
  return attempt(() => ({ ...JSON.parse(json) }), {});
}
