/*
 * Takes a sign-in through the user's browser and back to a callback server, ending with the code
 * and what its exchange needs. The server comes first, because its port goes into the flow that
 * `prepare` builds. Then the address is opened and the redirect awaited for at most five minutes.
 */
import { engineError } from '../../i18n/say.ts';
import { withinLimit } from '../../utils/within-limit.ts';
import { createCallbackServer, type CallbackServer } from '../callback-server.ts';
import {
  buildOAuthDeeplinkUrl,
  type OAuthExchangeParams,
  type OAuthSessionContext,
  type PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { openInBrowser } from '../open-browser.ts';

const CONSENT_LIMIT_MS = 5 * 60_000;

export type CallbackQuery = Record<string, string>;

export interface BrowserSignInOptions {
  sessionContext?: OAuthSessionContext;
  /** The user's default browser when absent. */
  openUrl?: (url: string) => Promise<unknown>;
}

export const portOf = (server: CallbackServer): number => Number(new URL(server.url).port);

export async function waitForCallback(server: CallbackServer): Promise<CallbackQuery> {
  try {
    return (await withinLimit(CONSENT_LIMIT_MS, 'OAuth timeout - no callback received', server.promise)).query;
  } finally {
    server.close();
  }
}

/** The browser's half of a sign-in that runs within this process, up to the code. */
export async function authorizeInBrowser(
  { sessionContext, openUrl = openInBrowser }: BrowserSignInOptions,
  prepare: (callbackPort: number) => PreparedOAuthFlow,
  explain?: (query: CallbackQuery) => string | undefined,
): Promise<OAuthExchangeParams> {
  const server = await createCallbackServer({ deeplinkUrl: buildOAuthDeeplinkUrl(sessionContext) });
  try {
    const flow = prepare(portOf(server));
    // Set before the browser opens, so that the state is known when the redirect arrives.
    server.expect(flow.state);
    await openUrl(flow.authUrl);
    const query = await waitForCallback(server);
    // A refusal comes back as a query too; the wording of `explain` wins over the provider's own.
    if (query.error) throw new Error(explain?.(query) || query.error_description || query.error);
    if (!query.code) throw engineError('engine.signIn.noCode');
    return { ...flow, code: query.code };
  } finally {
    // Needed when `prepare` or `openUrl` throws; after `waitForCallback` the server has been
    // closed already.
    server.close();
  }
}
