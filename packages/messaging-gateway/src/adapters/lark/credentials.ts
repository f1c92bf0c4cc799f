/*
 * Checks Lark credentials at two moments. Stored ones are parsed strictly and a bad field throws,
 * while ones under test are judged by form first and then by asking the platform for a tenant
 * token. Problems of form come back as a failed result, without a request.
 */
import type { LarkCredentials, MessagingTestResult } from '@velto/shared/protocol/messaging';
import { type EngineText, say, tell } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { askPlatform, parseCredentialObject } from '../socket/credential-checks.ts';

/**
 * An override in `endpoints` wins over the domain. Without one, only 'feishu' picks the Feishu
 * host, and any other value falls to the Larksuite host.
 */
export function resolveLarkDomain(domain: LarkCredentials['domain'], endpoints?: MessagingEndpoints): string {
  return endpoints?.lark ?? (domain === 'feishu' ? 'https://open.feishu.cn' : 'https://open.larksuite.com');
}

export function parseLarkCredentials(stored: string | undefined): LarkCredentials {
  const { appId, appSecret, domain } = parseCredentialObject('Lark', stored);
  if (typeof appId !== 'string' || !appId) throw new Error('Lark credentials are missing `appId`');
  if (typeof appSecret !== 'string' || !appSecret) throw new Error('Lark credentials are missing `appSecret`');
  if (domain !== 'lark' && domain !== 'feishu') throw new Error('Lark credentials `domain` must be "lark" or "feishu"');
  return { appId, appSecret, domain };
}

/** With an id of another form the library neither connects nor fails. */
export const findAppIdProblem = (appId: string): EngineText | undefined =>
  /^cli_[\da-fA-F]{16}$/.test(appId) ? undefined : say('engine.messaging.appIdForm');

export async function testCredentials(
  { appId, appSecret, domain }: LarkCredentials,
  endpoints?: MessagingEndpoints,
): Promise<MessagingTestResult> {
  // Empty fields are caught before the form, so a blank id is reported as missing and not as
  // malformed.
  const error = appId && appSecret ? findAppIdProblem(appId) : say('engine.messaging.emptyApp');
  if (error) return tell({ success: false, error });

  const url = `${resolveLarkDomain(domain, endpoints)}/open-apis/auth/v3/tenant_access_token/internal`;
  const body = JSON.stringify({ app_id: appId, app_secret: appSecret });
  return askPlatform(
    url,
    { method: 'POST', headers: { 'Content-Type': 'application/json' }, body },
    async (response) => {
      // Success needs both code 0 and a token in the body. An empty `msg` falls through to the
      // translated text, so a failure always carries some words.
      const answer = (await response.json()) as { code?: number; msg?: string; tenant_access_token?: string };
      if (answer.code === 0 && answer.tenant_access_token) return { success: true };
      return { success: false, error: answer.msg || say('engine.messaging.invalidCredentials').words };
    },
  );
}
