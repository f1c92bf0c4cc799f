import type { RpcClient } from '@velto/server-core/transport/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { withinLimit } from '@velto/shared/utils/within-limit';
import type { OAuthRequest, SignInResult } from '../transport/client-api.ts';
import type { BridgeNative, CallbackServerOptions } from './contract.ts';
import { webAddress } from './web-address.ts';

const CHATGPT_CALLBACK = { port: 1455, callbackPaths: ['/auth/callback'] };
const CONSENT_LIMIT_MS = 5 * 60_000;
const CONSENT_MISSED = 'Authorization timed out — the consent window was closed or never completed';

interface StartedFlow {
  authUrl: string;
  state: string;
  flowId: string;
}

type SourceSignIn = SignInResult & { email?: string };

interface SourceAttempt {
  stop: AbortController;
  /** The user has seen the consent page. */
  hasPage: boolean;
  outcome?: Promise<SourceSignIn>;
}

interface LoopbackFlow<R> {
  callback: CallbackServerOptions;
  /** Ends the run by closing its callback server. */
  signal?: AbortSignal;
  start(callbackUrl: string): Promise<unknown>;
  pageOpened?(): void;
  cancel(flow: StartedFlow): Promise<unknown>;
  complete(flow: StartedFlow, code: string): Promise<R>;
}

/**
 * The sign-ins whose browser step happens on the user's machine, wherever the server is: the server prepares the flow
 * and exchanges the code, the window opens the consent page and catches the redirect. None of them ever fails.
 */
export function signInMethods(
  client: RpcClient,
  native: Pick<BridgeNative, 'invoke'>,
  workspaceIds: () => readonly string[],
) {
  const openLink = (url: string) => native.invoke('__shell:openExternal', url);
  /** By workspace and source. */
  const signIns = new Map<string, SourceAttempt>();

  function signInToSource(request: OAuthRequest, attempt: SourceAttempt): Promise<SourceSignIn> {
    const flow: LoopbackFlow<SourceSignIn> = {
      callback: {},
      signal: attempt.stop.signal,
      start: (url) => client.invoke(C.oauth.START, { ...request, callbackUrl: `${url}/callback` }),
      pageOpened: () => (attempt.hasPage = true),
      cancel: ({ flowId, state }) => client.invoke(C.oauth.CANCEL, { flowId, state }),
      async complete({ flowId, state }, code) {
        const answer = await client.invoke(C.oauth.COMPLETE, { flowId, code, state });
        const { success, error, email } = answer as SourceSignIn;
        return { success, error, email };
      },
    };
    return runLoopbackFlow(flow, native, 'OAuth flow failed');
  }

  return {
    /**
     * Who closed the consent page and begins anew ends the first attempt, which shares the outcome of the second:
     * otherwise it would report a failure minutes after the user has signed in. A second click before there is a page
     * begins nothing.
     */
    performOAuth({ sourceSlug, sessionId, authRequestId }: OAuthRequest): Promise<SourceSignIn> {
      const key = `${workspaceIds()[0]}/${sourceSlug}`;
      const earlier = signIns.get(key);
      if (earlier?.outcome && !earlier.hasPage) return earlier.outcome;
      earlier?.stop.abort();
      const attempt: SourceAttempt = { stop: new AbortController(), hasPage: false };
      signIns.set(key, attempt);
      const run = signInToSource({ sourceSlug, sessionId, authRequestId }, attempt);
      attempt.outcome = run.then((answer) => {
        const latest = signIns.get(key);
        if (latest !== attempt) return latest?.outcome ?? answer;
        signIns.delete(key);
        return answer;
      });
      return attempt.outcome;
    },

    async startClaudeOAuth(): Promise<SignInResult & { authUrl?: string }> {
      try {
        const answer = (await client.invoke(C.onboarding.START_CLAUDE_OAUTH)) as SignInResult & { authUrl?: string };
        if (answer.success && answer.authUrl) await openLink(webAddress(answer.authUrl));
        return answer;
      } catch (error) {
        return failure(error, 'Claude OAuth failed');
      }
    },

    async startChatGptOAuth(connectionSlug: string, signal: AbortSignal): Promise<SignInResult> {
      const flow: LoopbackFlow<SignInResult> = {
        callback: CHATGPT_CALLBACK,
        signal,
        start: () => client.invoke(C.chatgpt.START_OAUTH, connectionSlug),
        cancel: ({ state }) => client.invoke(C.chatgpt.CANCEL_OAUTH, { state }),
        async complete({ flowId, state }, code) {
          const { success, error } = (await client.invoke(C.chatgpt.COMPLETE_OAUTH, {
            flowId,
            code,
            state,
          })) as SignInResult;
          return { success, error };
        },
      };
      return runLoopbackFlow(flow, native, 'ChatGPT OAuth flow failed');
    },
  };
}

async function runLoopbackFlow<R extends SignInResult>(
  flow: LoopbackFlow<R>,
  native: Pick<BridgeNative, 'invoke'>,
  fallback: string,
): Promise<R | SignInResult> {
  let server: { id: string; url: string } | undefined;
  let started: StartedFlow | undefined;
  const close = () => {
    if (server) native.invoke('__oauth:closeCallbackServer', server.id).catch(() => {});
  };
  flow.signal?.addEventListener('abort', close);
  try {
    server = await native.invoke('__oauth:openCallbackServer', flow.callback);
    started = (await flow.start(server.url)) as StartedFlow;
    flow.signal?.throwIfAborted();
    await native.invoke('__shell:openExternal', webAddress(started.authUrl));
    flow.pageOpened?.();
    const redirect = native.invoke('__oauth:waitForCallback', server.id, started.state);
    const { query } = await withinLimit(CONSENT_LIMIT_MS, CONSENT_MISSED, redirect);
    const refusal = refusalOf(query, started.state);
    if (refusal) {
      await flow.cancel(started);
      return { success: false, error: refusal };
    }
    return await flow.complete(started, query.code!);
  } catch (error) {
    if (started) flow.cancel(started).catch(() => {});
    return failure(error, fallback);
  } finally {
    flow.signal?.removeEventListener('abort', close);
    close();
  }
}

/** Another page could send a redirect of its own, with the code of its own account: the state tells them apart. */
function refusalOf(query: Record<string, string>, state: string): string | undefined {
  if (query.error) return query.error_description || query.error;
  if (!query.state || query.state !== state) return 'OAuth state mismatch - possible CSRF attack';
  return query.code ? undefined : 'No authorization code received';
}

function failure(error: unknown, fallback: string): { success: false; error: string } {
  return { success: false, error: (error instanceof Error && error.message) || fallback };
}
