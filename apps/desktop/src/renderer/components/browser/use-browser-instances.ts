/*
 * Keeps the shared atoms of browser windows in step with the main process and gives components the
 * part that belongs to their workspace. The feed loads the full list once, applies events as they
 * come, and loads again shortly after a removal. Reading and feeding are separate hooks, so a
 * component can read the list without subscribing to the main process.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { useAtomValue, useStore } from 'jotai';
import { useEffect } from 'react';
import {
  activeBrowserInstanceIdAtom,
  browserInstancesAtom,
  filterInstancesForWorkspace,
  removeBrowserInstanceAtom,
  setBrowserInstancesAtom,
  updateBrowserInstanceAtom,
} from '../../atoms/browser-instances.ts';
import { useOptionalAppShellContext } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';

/**
 * Quiet time after a removal before the full list is read again.
 */
const RECONCILE_MS = 75;

export const hasBrowserPanes = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.browserPane.LIST);
export const warnOfFailure = (error: unknown): void => console.warn('[browser]', error);

/** The browser windows of the workspace that this window shows. */
export function useBrowserInstances(): BrowserInstanceInfo[] {
  const shell = useOptionalAppShellContext();
  // A workspace on a remote server has a second id there, so both ids go to the filter. It stays
  // undefined for a local workspace or outside the app shell.
  const remoteId = shell?.workspaces.find(({ id }) => id === shell.activeWorkspaceId)?.remoteServer?.remoteWorkspaceId;
  return filterInstancesForWorkspace(useAtomValue(browserInstancesAtom), shell?.activeWorkspaceId, remoteId);
}

/** Keeps the window's list in step with the main process. */
export function useBrowserInstanceFeed(isOn: boolean): void {
  const store = useStore();
  useEffect(() => {
    // Without the channel there is nothing to subscribe to, and the list stays as it is.
    if (!isOn || !hasBrowserPanes()) return;
    const { browserPane } = desktopApi();
    // A failed read is logged and leaves the current list in place.
    const load = () => browserPane.list().then((list) => store.set(setBrowserInstancesAtom, list), warnOfFailure);
    let timer: number | undefined;
    // The subscriptions are set up before the first list is asked for, so a change during that
    // read is not missed.
    const subscriptions = [
      browserPane.onStateChanged((info) => store.set(updateBrowserInstanceAtom, info)),
      browserPane.onInteracted((id) => store.set(activeBrowserInstanceIdAtom, id)),
      browserPane.onRemoved((id) => {
        store.set(removeBrowserInstanceAtom, id);
        // Each removal restarts the wait, so a burst leads to one read: with removals at 0 and 50
        // ms, the list is asked for at 125 ms.
        clearTimeout(timer);
        timer = window.setTimeout(load, RECONCILE_MS);
      }),
    ];
    void load();
    return () => {
      // Stops a pending reload, which would otherwise still run after the feed has ended.
      clearTimeout(timer);
      for (const end of subscriptions) end();
    };
  }, [isOn, store]);
}
