/*
 * Runs the local servers that receive sign-in redirects for one page. The page opens a server and
 * gets an ID with the URL, waits on that ID with the state it expects, and closes it. The map ties
 * the three requests together, and whatever is left in it is closed when the page loads again or
 * closes.
 */
import { createCallbackServer, type CallbackServer } from '@velto/shared/auth/callback-server';
import type { BridgeRequests } from '../../bridge/contract.ts';
import type { Page } from '../shell/types.ts';

type Answers = Pick<
  BridgeRequests,
  '__oauth:openCallbackServer' | '__oauth:waitForCallback' | '__oauth:closeCallbackServer'
>;

/** Catches the redirects of the sign-ins that a page runs, and stops when the page is loaded again or closed. */
export function serveOAuthCallbacks(page: Page): void {
  const servers = new Map<string, CallbackServer>();
  // An unknown ID is ignored, so closing twice does no harm.
  const close = (id: string) => {
    servers.get(id)?.close();
    servers.delete(id);
  };
  const answers: { [K in keyof Answers]: (...args: Parameters<Answers[K]>) => unknown } = {
    '__oauth:openCallbackServer': async (options) => {
      const server = await createCallbackServer(options);
      const id = crypto.randomUUID();
      servers.set(id, server);
      return { id, url: server.url };
    },
    '__oauth:waitForCallback': (id, state) => {
      // Also reached when a reload has closed the server between the two requests.
      const server = servers.get(id);
      if (!server) throw new Error('The sign-in has ended');
      // The state has to be set before the page starts to wait for the promise.
      server.expect(state);
      return server.promise;
    },
    '__oauth:closeCallbackServer': close,
  };
  for (const [channel, answer] of Object.entries(answers)) {
    page.handle(channel, answer as (...args: unknown[]) => unknown);
  }
  const closeAll = () => {
    // A `Map` allows deleting the current key while its keys are walked.
    for (const id of servers.keys()) close(id);
  };
  page.on('loaded', closeAll);
  page.on('closed', closeAll);
}
