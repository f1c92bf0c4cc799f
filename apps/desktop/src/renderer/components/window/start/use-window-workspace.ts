import { useStore } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import { routes } from '../../../../shared/routes.ts';
import { windowWorkspaceIdAtom } from '../../../atoms/sessions/sessions.ts';
import type { AppShellContextType } from '../../../context/AppShellContext.tsx';
import { formatSessionLoadFailure } from '../../../lib/connection/index.ts';
import { removedHere } from '../../../hooks/use-workspace-removal.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { workspaceAddress } from '../../../lib/navigation/window-address.ts';
import { loadAsNextEntry } from '../../../lib/navigation/window-history.ts';
import { get, KEYS } from '../../../lib/storage.ts';
import { mayLeavePage } from '../../ui/leave-page.ts';
import { showKeptToast } from '../../ui/toast-after-reload.ts';
import { findWindowWorkspace, type WindowWorkspace } from './find-workspace.ts';

/** The workspace of this window. A switch loads the page anew, so that nothing of the old one can survive. */
export function useWindowWorkspace() {
  const store = useStore();
  const [state, setState] = useState<WindowWorkspace | null>(null);
  const [error, setError] = useState<string>();
  const load = useCallback(() => {
    const show = (next: WindowWorkspace) => {
      store.set(windowWorkspaceIdAtom, next.workspaceId);
      setState(next);
      setError(undefined);
    };
    findWindowWorkspace().then(show, (failure) => setError(formatSessionLoadFailure(failure)));
  }, [store]);
  useEffect(load, [load]);

  const refresh = useCallback(async () => {
    const workspaces = await desktopApi().getWorkspaces();
    setState((known) => known && { ...known, workspaces });
  }, []);

  const select = useCallback<AppShellContextType['onSelectWorkspace']>(
    async (workspaceId, { inNewWindow, sessionId } = {}) => {
      if (workspaceId === store.get(windowWorkspaceIdAtom)) return;
      if (inNewWindow) return desktopApi().openWorkspace(workspaceId);
      if (!(await mayLeavePage())) {
        // The workspace may have been made just now: its user is told of it, and finds it in the list.
        showKeptToast();
        return refresh();
      }
      const slug = (await desktopApi().getWorkspaces()).find(({ id }) => id === workspaceId)?.slug;
      await desktopApi().switchWorkspace(workspaceId);
      const saved = slug ? get(KEYS.workspaceUrl, '', slug) : '';
      const shown = sessionId ? `?route=${routes.view.allSessions(sessionId)}` : saved;
      const address = workspaceAddress(workspaceId, shown);
      // The first choice of a thin client has nothing to go back to.
      if (store.get(windowWorkspaceIdAtom) === null) location.replace(address);
      else loadAsNextEntry(address);
    },
    [store, refresh],
  );
  useEffect(() => {
    const follow = async () => {
      const workspaces = await desktopApi().getWorkspaces();
      const id = store.get(windowWorkspaceIdAtom);
      const [next] = workspaces;
      if (!id || !next || workspaces.some((workspace) => workspace.id === id)) {
        setState((known) => known && { ...known, workspaces });
      } else if (!removedHere.has(id)) await select(next.id);
    };
    const catchUp = () => void follow().catch(() => undefined);
    const stops = [desktopApi().onWorkspacesChanged(catchUp), desktopApi().onReconnected(catchUp)];
    // A page that the browser kept in memory has slept through every event, and the server serves another workspace.
    const wake = ({ persisted }: PageTransitionEvent) => persisted && location.reload();
    // No push tells of a name that was changed in the workspace's own file.
    window.addEventListener('focus', catchUp);
    window.addEventListener('pageshow', wake);
    return () => {
      for (const stop of stops) stop();
      window.removeEventListener('focus', catchUp);
      window.removeEventListener('pageshow', wake);
    };
  }, [store, select]);

  return { state, error, load, refresh, select };
}
