/*
 * Runs an OAuth sign-in to an MCP server from discovery to tokens, with a local HTTP server that
 * receives the browser's redirect. The authenticate method drives the steps in order: metadata,
 * callback server, client, browser, code, exchange. The server's port ties them together, since
 * the redirect address used for registration, authorization and exchange is built from it. One
 * incoming callback is judged twice by the same function, once for the page the browser shows and
 * once for the promise that authenticate awaits. Progress and the failures of the early steps are
 * told through onStatus, while the errors themselves are thrown to the caller.
 */
import { say } from '../../i18n/say.ts';
import { generateCallbackPage } from '../callback-page.ts';
import { createCallbackServer, NoFreePortError, type CallbackServer } from '../callback-server.ts';
import { buildOAuthDeeplinkUrl, type OAuthClient, type OAuthSessionContext } from '../oauth-flow.ts';
import { openInBrowser } from '../open-browser.ts';
import { generateState } from '../pkce.ts';
import { portOf, waitForCallback, type BrowserSignInOptions, type CallbackQuery } from './browser-sign-in.ts';
import { discoverOAuthMetadata, type OAuthMetadata } from './discovery.ts';
import {
  buildMcpAuthorization,
  CALLBACK_PATH,
  DEFAULT_CLIENT_ID,
  exchangeMcpCodeForTokens,
  mcpRedirectUri,
  refreshMcpTokens,
  registerMcpOAuthClient,
  requireMetadata,
  type McpOAuthTokens,
} from './mcp.ts';
import { messageOf } from '../../utils/message-of.ts';

export const CALLBACK_PORT_START = 8914;
export const CALLBACK_PORT_END = 8924;

export interface OAuthCallbacks extends Pick<BrowserSignInOptions, 'openUrl'> {
  onStatus: (message: string) => void;
  onError: (message: string) => void;
}

/** A whole sign-in to an MCP server within this process, and the refresh of its tokens. */
export class VeltoOAuth {
  readonly #mcpUrl: string;
  readonly #callbacks: OAuthCallbacks;
  readonly #sessionContext: OAuthSessionContext | undefined;
  /**
   * Set while a sign-in waits for its callback and cleared by stopServer. There is room for one
   * server, so a sign-in must end before the next one starts on the same object.
   */
  #server: CallbackServer | undefined;

  constructor(config: { mcpUrl: string }, callbacks: OAuthCallbacks, sessionContext?: OAuthSessionContext) {
    this.#mcpUrl = config.mcpUrl;
    this.#callbacks = callbacks;
    this.#sessionContext = sessionContext;
  }

  getServerMetadata(): Promise<OAuthMetadata> {
    return requireMetadata(this.#mcpUrl, this.#callbacks.onStatus);
  }

  /**
   * Missing metadata is an answer here and not a failure: discovery gives null and this resolves
   * to false.
   */
  async checkAuthRequired(): Promise<boolean> {
    const { onStatus } = this.#callbacks;
    onStatus('Checking if authentication is required...');
    const metadata = await discoverOAuthMetadata(this.#mcpUrl, onStatus);
    onStatus(
      metadata ? 'OAuth required - server has OAuth metadata' : 'No OAuth metadata found - server may be public',
    );
    return metadata !== null;
  }

  /**
   * The port becomes part of the registered redirect address, so it has to be the one the callback
   * server really got.
   */
  registerClient(endpoint: string, port: number, supported?: string[]): Promise<OAuthClient> {
    return registerMcpOAuthClient(endpoint, mcpRedirectUri(port), supported);
  }

  exchangeCodeForTokens(
    tokenEndpoint: string,
    code: string,
    codeVerifier: string,
    client: OAuthClient,
    port: number,
    resource?: string,
  ) {
    // The token endpoint compares the redirect address with the one used for authorization, so the
    // port must be the same in both steps.
    return exchangeMcpCodeForTokens({
      tokenEndpoint,
      resource,
      code,
      codeVerifier,
      ...client,
      redirectUri: mcpRedirectUri(port),
    });
  }

  /**
   * Looks up the metadata again on each refresh, so a refresh can fail in discovery before the
   * refresh token is sent anywhere.
   */
  async refreshAccessToken(refreshToken: string, client: OAuthClient): Promise<McpOAuthTokens> {
    return refreshMcpTokens(await this.getServerMetadata(), refreshToken, client);
  }

  /**
   * The callback server starts before a client is chosen, because both the registration and the
   * authorization address need its port. A failure at any step rejects the returned promise.
   */
  async authenticate(): Promise<{ tokens: McpOAuthTokens; client: OAuthClient }> {
    const { onStatus, openUrl = openInBrowser } = this.#callbacks;
    onStatus('Fetching OAuth server configuration...');
    const metadata = await this.#reporting('Failed to get OAuth metadata', this.getServerMetadata());
    onStatus(`Found OAuth endpoints at ${this.#mcpUrl}`);
    const state = generateState();
    onStatus('Generated PKCE challenge and state');
    onStatus('Starting callback server...');
    const { port, codePromise } = await this.#reporting(
      'Failed to start callback server',
      this.startCallbackServer(state),
    );
    onStatus(`Callback server listening on port ${port}`);
    // The port is taken from here on, so everything that follows, registration included, runs
    // inside the try that gives it back.
    try {
      const client = await this.#chooseClient(metadata, port);
      const { authUrl, codeVerifier } = buildMcpAuthorization(metadata, client.clientId, mcpRedirectUri(port), state);
      onStatus('Opening browser for authorization...');
      // The callback promise already exists at this point, so a browser that redirects at once is
      // not missed.
      await openUrl(authUrl);
      onStatus('Waiting for you to authorize in browser...');
      const code = await codePromise;
      onStatus('Authorization code received!');
      onStatus('Exchanging authorization code for tokens...');
      const { token_endpoint: endpoint, resource } = metadata;
      const tokens = await this.exchangeCodeForTokens(endpoint, code, codeVerifier, client, port, resource);
      onStatus('Tokens received successfully!');
      return { tokens, client };
    } finally {
      this.stopServer();
    }
  }

  async startCallbackServer(state: string): Promise<{ port: number; codePromise: Promise<string> }> {
    this.#server = await createCallbackServer({
      ports: { first: CALLBACK_PORT_START, last: CALLBACK_PORT_END },
      callbackPaths: [CALLBACK_PATH],
      respond: (query) => this.#answer(query),
    }).catch((error: unknown) => {
      // Only a lack of free ports gets a text of its own; other errors pass through unchanged.
      if (!(error instanceof NoFreePortError)) throw error;
      const range = `${CALLBACK_PORT_START}-${CALLBACK_PORT_END}`;
      throw new Error(`All OAuth callback ports (${range}) are in use. Please restart the application.`);
    });
    // The server learns the state before its port is handed out, and so before an authorization
    // address with that state can exist.
    this.#server.expect(state);
    const codePromise = waitForCallback(this.#server).then((query) => {
      const refusal = refusalOf(query);
      if (refusal) throw new Error(refusal.message);
      // The assertion holds because refusalOf returns undefined only when there is a non-empty
      // code.
      return query.code!;
    });
    // A sign-in that fails earlier never waits for the code.
    codePromise.catch(() => {});
    return { port: portOf(this.#server), codePromise };
  }

  /**
   * Can be called repeatedly: the second call finds no server and does nothing. So cancel may run
   * during a sign-in whose finally block stops the server again.
   */
  stopServer(): void {
    this.#server?.close();
    this.#server = undefined;
  }

  cancel(): void {
    this.stopServer();
  }

  /**
   * Makes only the page for the browser. The outcome of the sign-in is settled separately, in
   * startCallbackServer, from the same query.
   */
  #answer(query: CallbackQuery) {
    const refusal = refusalOf(query);
    if (refusal) return { status: 400, page: generateCallbackPage({ ...refusal, isSuccess: false }) };
    const deeplinkUrl = buildOAuthDeeplinkUrl(this.#sessionContext);
    return {
      status: 200,
      page: generateCallbackPage({ title: 'Authorization Successful', isSuccess: true, deeplinkUrl }),
    };
  }

  /**
   * A server without a registration endpoint gets the default client ID and no secret. Otherwise a
   * new client is registered on each sign-in, and it is returned with the tokens because a later
   * refresh needs it.
   */
  async #chooseClient(metadata: OAuthMetadata, port: number): Promise<OAuthClient> {
    const { registration_endpoint: endpoint, token_endpoint_auth_methods_supported: supported } = metadata;
    const { onStatus } = this.#callbacks;
    if (!endpoint) {
      onStatus(`Using default client ID: ${DEFAULT_CLIENT_ID}`);
      return { clientId: DEFAULT_CLIENT_ID };
    }
    onStatus(`Registering client at ${endpoint}...`);
    const registering = this.registerClient(endpoint, port, supported);
    const client = await this.#reporting('Client registration failed', registering);
    onStatus(`Registered as client: ${client.clientId}`);
    return client;
  }

  /**
   * Reports the failure and throws the same error again, so the caller still sees its original
   * type and cause. The step is already running when it is passed in.
   */
  #reporting<T>(failure: string, step: Promise<T>): Promise<T> {
    return step.catch((error: unknown) => {
      this.#callbacks.onStatus(`${failure}: ${messageOf(error)}`);
      throw error;
    });
  }
}

/**
 * An error wins even if a code came with it. For "access_denied" the page shows that word and the
 * thrown text is "OAuth error: access_denied"; with neither error nor code, the missing code is
 * itself the refusal.
 */
function refusalOf({ error, code }: CallbackQuery) {
  const title = say('engine.signIn.page.failedTitle').words;
  if (error) return { title, errorDetail: error, message: `OAuth error: ${error}` };
  return code ? undefined : { title, errorDetail: 'No authorization code received.', message: 'No authorization code' };
}
