/*
 * Renders the messaging dialogs and the access popover on a mock client, and checks the dialog
 * atom, the toasts and the DOM. Each test calls setUp first, which installs a fresh client and
 * gateway. From then on a test acts as the server by changing the gateway or pushing events, and
 * as the user by clicking or by setting the atom.
 */
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import type { ReactNode } from 'react';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { messagingDialogAtom, type MessagingDialogState } from '../../atoms/messaging.ts';
import { windowWorkspaceIdAtom } from '../../atoms/sessions/sessions.ts';
import { BindingAllowListPopover } from '../../components/messaging/access/BindingAllowListPopover.tsx';
import { MessagingDialogHost } from '../../components/messaging/MessagingDialogHost.tsx';
import { toast } from '../../components/ui/toaster.tsx';
import { useMessagingState } from '../../pages/settings/messaging/use-messaging-state.ts';
import { installMockClient, playgroundMessaging } from './index.ts';
import { PRIMARY_OWNER, sampleBinding } from '../samples/messaging.ts';
import { PLAYGROUND_WORKSPACE } from '../samples/workspace.ts';

/**
 * Replaces Testing Library's default wait of one second where a test waits for something to appear
 * or change.
 */
const PATIENT = { timeout: 20_000 };
const bound = sampleBinding(0);
const PAIRING: MessagingDialogState = { kind: 'pairing', platform: 'telegram', sessionId: bound.sessionId };

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

/**
 * Only undefined selects the default host, so a test that passes null renders nothing but the
 * Provider.
 */
function setUp(children: ReactNode = <MessagingDialogHost />) {
  vi.stubGlobal('desktopAPI', undefined);
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  const mock = installMockClient();
  const store = createStore();
  // The gateway sends its events under this same workspace id; under another one the dialogs would
  // ignore them.
  store.set(windowWorkspaceIdAtom, PLAYGROUND_WORKSPACE.id);
  render(<Provider store={store}>{children}</Provider>);
  const show = (dialog: MessagingDialogState | null) => act(async () => store.set(messagingDialogAtom, dialog));
  return { mock, gateway: playgroundMessaging(), show, shown: () => store.get(messagingDialogAtom) };
}

it('takes only a new binding of the session on that platform for the pairing', async () => {
  const success = vi.spyOn(toast, 'success').mockReturnValue('');
  const { gateway, show, shown } = setUp();
  // The old binding has to be there before the dialog opens, or it would count as new.
  gateway.set({ bindings: [bound] });
  await show(PAIRING);
  await screen.findByText('/pair 482913', undefined, PATIENT);

  const fresh = { ...bound, id: 'fresh', createdAt: bound.createdAt + 1 };
  // Three near misses: the binding that was there before, a new one on another platform and a new
  // one of another session. The last two already carry the id and the later time of the real
  // match, so only platform or session can rule them out.
  const others = [bound, { ...fresh, platform: 'slack' as const }, { ...fresh, sessionId: 'another' }];
  await act(async () => gateway.set({ bindings: others }));
  expect(shown()).toEqual(PAIRING);

  await act(async () => gateway.set({ bindings: [bound, fresh] }));
  await waitFor(() => expect(shown()).toBeNull(), PATIENT);
  expect(success).toHaveBeenCalledOnce();
});

it('drops a code that comes after its dialog was closed', async () => {
  const { mock, show } = setUp();
  // Held open by hand, so that the first dialog closes while its request is still under way.
  const late = Promise.withResolvers<{ code: string; expiresAt: number }>();
  mock.answer({ generateMessagingPairingCode: () => late.promise });
  await show(PAIRING);
  await show(null);
  // Affects later calls only; the first dialog's request still hangs on the late promise, which
  // settles while the second dialog is showing.
  mock.answer({ generateMessagingPairingCode: () => Promise.reject(new Error('Pairing code rate limit exceeded')) });
  await show(PAIRING);
  await act(async () => late.resolve({ code: '111111', expiresAt: 0 }));
  expect((await screen.findByRole('alert', undefined, PATIENT)).textContent).toMatch(/^Too many/);
  expect(screen.queryByText('111111')).toBeNull();
});

it('goes on from linking WhatsApp to pairing, and heeds no other workspace', async () => {
  const { mock, gateway, show, shown } = setUp();
  await show({ kind: 'wa_connect', continueToPairingSessionId: 's1' });
  // Pushed through the client, because fireWAEvent can only speak for the playground's own
  // workspace.
  act(() => mock.push('onWhatsAppEvent', { workspaceId: 'other', event: { type: 'error', message: 'Not ours' } }));
  expect(screen.queryByText('Not ours')).toBeNull();
  act(() => gateway.fireWAEvent({ type: 'connected', name: 'Ada' }));
  screen.getByText('Connected as Ada');
  await waitFor(() => expect(shown()).toEqual({ kind: 'pairing', platform: 'whatsapp', sessionId: 's1' }), PATIENT);
});

it('also pairs for who closes the notice that WhatsApp is linked', async () => {
  const { gateway, show, shown } = setUp();
  await show({ kind: 'wa_connect', continueToPairingSessionId: 's1' });
  act(() => gateway.fireWAEvent({ type: 'connected', name: 'Ada' }));
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  // Read at once, without waitFor, so that the dialog's going on by itself cannot be what makes
  // this pass.
  expect(shown()).toMatchObject({ kind: 'pairing', sessionId: 's1' });
});

it('keeps a guest of one chat when an owner is unticked', async () => {
  const onChange = vi.fn();
  const access = { mode: 'allow-list' as const, allowedSenderIds: [PRIMARY_OWNER.userId, 'guest'] };
  setUp(<BindingAllowListPopover access={access} workspaceOwners={[PRIMARY_OWNER]} onChange={onChange} />);
  fireEvent.click(screen.getByRole('button', { name: 'Chosen users (2)' }));
  // findByRole fails on more than one match, so this also proves that the guest gets no checkbox.
  fireEvent.click(await screen.findByRole('checkbox', undefined, PATIENT));
  // Arrays must match in length, so this demands exactly one call with exactly one argument.
  expect(onChange.mock.calls).toMatchObject([[{ mode: 'allow-list', allowedSenderIds: ['guest'] }]]);
});

it('does not count who may write in a chat when the bot is open to everybody', () => {
  const access = { mode: 'inherit' as const, allowedSenderIds: [] };
  setUp(<BindingAllowListPopover isBotOpen access={access} workspaceOwners={[]} onChange={vi.fn()} />);
  expect(screen.getByRole('button').textContent).toBe('Anyone');
});

it('reads how the platforms stand once more when the server is back', async () => {
  const { mock, gateway } = setUp(null);
  const { result } = renderHook(useMessagingState);
  await waitFor(() => expect(result.current.value?.runtime.telegram.connected).toBe(false), PATIENT);
  // Assigned directly instead of through set, which would push a status event and so tell the hook
  // without any reconnection.
  gateway.state = { ...gateway.state, connected: { telegram: 'velto_bot' } };
  act(() => mock.push('onReconnected', true));
  await waitFor(() => expect(result.current.value?.runtime.telegram.connected).toBe(true), PATIENT);
});
