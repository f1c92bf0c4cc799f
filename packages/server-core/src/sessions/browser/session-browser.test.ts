/*
 * Checks that a refused send is remembered only until the session holds a newer user message. The
 * array is shared with the session, so pushing to it stands for the user writing again.
 */
import { expect, it, vi } from 'vitest';
import type { ManagedSession } from '../types.ts';
import { SessionBrowser } from './session-browser.ts';

it('asks again about what a page sends once the user has written after a no', async () => {
  const ask = vi.fn(async () => false);
  const messages = [{ id: 'one', role: 'user' }];
  const session = { id: 'chat', workspace: { id: 'home' }, messages, agent: { requestBrowserActionConfirmation: ask } };
  const browser = new SessionBrowser({} as never);
  // An empty object will do, since building the callbacks calls none of its methods.
  browser.host = { panesOf: () => ({}) as never };
  const { confirmBrowserActionFn } = browser.toolCallbacks(session as unknown as ManagedSession);
  const send = () => confirmBrowserActionFn!({ action: 'send', label: 'POST https://shop.test/orders' });
  expect([await send(), await send()]).toEqual([false, false]);
  expect(ask).toHaveBeenCalledTimes(1);
  messages.push({ id: 'two', role: 'user' });
  await send();
  expect(ask).toHaveBeenCalledTimes(2);
});
