/*
 * Checks which questions `askAhead` answers from its store and which go to the server, using a
 * fake client whose answer tells when it was asked. `connect()` lets the questions be asked while
 * the state is 'early', then turns it to 'late'. So 'early' means a stored answer and 'late' a
 * fresh call.
 */
import { RECONNECTED_CHANNEL, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WindowConnection } from './connect-window.ts';
import { askAhead } from './first-answers.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function connect() {
  const listeners = new Map<string, () => void>();
  const server = { state: 'early', workspaceId: 'home', push: (channel: string) => listeners.get(channel)?.() };
  const client = {
    invoke: async () => server.state,
    on(channel: string, listener: () => void) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    getConnectionState: () => ({ mode: 'local' }),
  };
  // `invoke` reads `server.state` as it is called, and `askAhead` calls it before returning, so
  // the stored answers hold 'early' even though nothing was awaited yet.
  const page = askAhead({ client, workspaceIds: () => [server.workspaceId] } as unknown as WindowConnection);
  server.state = 'late';
  return { server, page };
}

test('an answer that was asked ahead is given once, and only for the same question', async () => {
  const { page } = connect();
  expect(await page.invoke(C.labels.LIST, 'other')).toBe('late');
  expect(await page.invoke(C.labels.LIST, 'home')).toBe('early');
  expect(await page.invoke(C.labels.LIST, 'home')).toBe('late');
});

test.each<[string, (server: ReturnType<typeof connect>['server']) => unknown]>([
  ['a chat changed', (server) => server.push(C.sessions.EVENT)],
  ['the line was cut', (server) => server.push(RECONNECTED_CHANNEL)],
  ['the window went to another workspace', (server) => (server.workspaceId = 'other')],
  ['the page took long', () => vi.runAllTimers()],
])('the server is asked again when %s', async (_name, happen) => {
  const { server, page } = connect();
  // Nothing is awaited between the event and the question, so the answers must be dropped
  // synchronously.
  happen(server);
  expect(await page.invoke(C.sessions.GET, [])).toBe('late');
});
