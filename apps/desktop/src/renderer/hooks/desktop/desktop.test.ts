/*
 * Runs the hooks for updates, folder choice and notifications against a stubbed `desktopAPI`. A
 * case names just the calls it needs, and plays the host by what these return or by calling the
 * listener that a hook has registered. Toasts, navigation and the confirm dialog are observed
 * through the renderer's own modules.
 */
import { CodedError } from '@velto/shared/protocol/errors';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useUpdate } from '../../components/app-shell/banners/use-update.ts';
import { toast } from '../../components/ui/toaster.tsx';
import { confirmSlot } from '../../components/ui/confirm.ts';
import { onNavigate } from '../../lib/navigate.ts';
import { useNotificationNavigation, useNotifications } from '../use-notifications.ts';
import { useDirectoryPicker } from './use-directory-picker.ts';
import { checkForUpdates, useUpdateAnnouncement } from './use-update-checker.ts';

afterEach(cleanup);

/**
 * Each call replaces the whole global, so a case can't lean on the stubs of another. Channels
 * count as available unless the case says otherwise.
 */
const stubApi = (api: object) => vi.stubGlobal('desktopAPI', { isChannelAvailable: () => true, ...api });
/**
 * A subscription that never fires; it returns an unsubscriber because the hooks call one on
 * unmount.
 */
const silent = () => () => {};

it('offers a dismissed update again only when asked, and a new one once', async () => {
  const ready = (latestVersion: string) => ({ available: true, downloadState: 'ready', latestVersion });
  const onUpdateAvailable = vi.fn((_listener: (info: object) => void) => () => {});
  stubApi({
    getUpdateInfo: async () => ready('2'),
    checkForUpdates: async () => ready('2'),
    getDismissedUpdateVersion: async () => '2',
    onUpdateAvailable,
    onUpdateDownloadProgress: silent,
  });
  const info = vi.spyOn(toast, 'info').mockReturnValue('');
  await act(async () => void renderHook(useUpdateAnnouncement));
  // Version 2 is ready but was dismissed, so mounting alone says nothing.
  expect(info).not.toHaveBeenCalled();
  await checkForUpdates();
  // Calls the listener that the hook registered last, as the host would with a new record.
  const push = () => act(async () => onUpdateAvailable.mock.lastCall?.[0](ready('3')));
  await push();
  await push();
  // One toast comes from the explicit check, which ignores the dismissal of version 2, and one
  // from the first push of version 3. The second push of the same version adds none.
  expect(info).toHaveBeenCalledTimes(2);
});

it('offers the restart for an update again after the user has called it off', async () => {
  stubApi({
    getUpdateInfo: async () => ({ available: true, downloadState: 'ready', latestVersion: '2' }),
    getDismissedUpdateVersion: async () => null,
    onUpdateAvailable: silent,
    onUpdateDownloadProgress: silent,
    // Resolves while the application goes on running, which is how a restart that was called off
    // looks from here.
    installUpdate: async () => undefined,
  });
  const { result } = renderHook(useUpdate);
  await expect.poll(() => result.current?.isReady).toBe(true);
  await act(async () => result.current?.install());
  await expect.poll(() => result.current?.isInstalling).toBe(false);
});

it('never offers local folders for a remote server, however early the click', async () => {
  const openFolderDialog = vi.fn();
  stubApi({ getTransportConnectionState: async () => ({ mode: 'remote' }), openFolderDialog });
  const { result } = renderHook(() => useDirectoryPicker(() => {}));
  // Clicks without waiting for the connection hook to learn its first state, so the picker has to
  // ask for the mode itself.
  await act(() => result.current.pickDirectory());
  expect(result.current).toMatchObject({ showServerBrowser: true, serverBrowserMode: 'browse' });
  expect(openFolderDialog).not.toHaveBeenCalled();
});

// Each row gives the end of the test's name, whether the window is a thin client, and how many
// local dialogs are expected. The connection is remote in both.
it.each([
  ['of this machine, which makes it, in a window on a remote workspace', false, 1],
  ['of the server, which makes it, in a thin client', true, 0],
])('offers for a new workspace the folders %s', async (_name, isThinClient, localDialogs) => {
  const openFolderDialog = vi.fn(async () => '/here');
  const getTransportConnectionState = async () => ({ mode: 'remote' });
  stubApi({ getTransportConnectionState, isThinClient: () => isThinClient, openFolderDialog });
  const { result } = renderHook(() => useDirectoryPicker(() => {}, { isForNewWorkspace: true }));
  await act(() => result.current.pickDirectory());
  expect(openFolderDialog).toHaveBeenCalledTimes(localDialogs);
  // Exactly one of the two ways is offered: 0 local dialogs means that the server browser shows.
  expect(result.current.showServerBrowser).toBe(!localDialogs);
});

it('offers its own browser where this machine has no dialog for folders', async () => {
  const openFolderDialog = async (isSystemOnly: boolean) => {
    // A local window passes `true` here, and this error code then leads to the browser. Without
    // the argument the result would be `null`, which counts as a cancelled dialog and shows
    // nothing.
    if (isSystemOnly) throw new CodedError('CAPABILITY_UNAVAILABLE', 'None');
    return null;
  };
  stubApi({ getTransportConnectionState: async () => ({ mode: 'local' }), openFolderDialog });
  const { result } = renderHook(() => useDirectoryPicker(() => {}));
  await act(() => result.current.pickDirectory());
  expect(result.current).toMatchObject({ showServerBrowser: true, serverBrowserMode: 'browse' });
});

it('notifies from a window that was never in front', async () => {
  const showNotification = vi.fn();
  stubApi({ onWindowFocusChange: silent, getNotificationsEnabled: async () => true, showNotification });
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  renderHook(() => useNotifications('w')).result.current.showRouteNotification('Done', 'x'.repeat(150), 'flows');
  // The call is polled for because the setting is read asynchronously. The body of 150 characters
  // arrives cut to 100.
  await expect.poll(() => showNotification.mock.calls).toEqual([['Done', 'x'.repeat(100), 'w', '', 'flows']]);
});

it('a clicked notification takes no dialog away in which something was typed', async () => {
  const onNotificationNavigate = vi.fn((_lead: (target: { route: string }) => void) => () => {});
  stubApi({ onNotificationNavigate });
  const went = vi.fn();
  const stop = onNavigate(went);
  renderHook(useNotificationNavigation);
  const click = () => act(async () => onNotificationNavigate.mock.lastCall?.[0]({ route: 'flows' }));
  // Stands for an open dialog whose form has been typed into; the markup is all that the check
  // gets to see.
  document.body.innerHTML = '<div data-slot="dialog-content"><form data-typed></form></div>';
  // The user first refuses and then agrees. In both rounds nothing may navigate before the answer,
  // and in the second this also shows that the refusal held.
  for (const isAgreed of [false, true]) {
    await click();
    expect(went).not.toHaveBeenCalled();
    await act(async () => confirmSlot.settle(isAgreed));
  }
  expect(went).toHaveBeenCalledOnce();
  document.body.innerHTML = '';
  // With the dialog gone there is nothing to ask about, so this click navigates at once and brings
  // the count to 2.
  await click();
  expect(went).toHaveBeenCalledTimes(2);
  stop();
});
