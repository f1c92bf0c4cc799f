/*
 * Keeps the list of a workspace's canvases, its bin and the id of the open canvas in one state, so
 * that they change together. Each trigger (mount, reconnect, a folder that is back, a changed
 * canvas, a switch) ends in refresh, which reads both lists anew and then settles which canvas is
 * open. The open canvas is also stored for the workspace, to be found again at the next start.
 */
import type { AirCanvasSummary } from '@velto/shared/air/spec';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { heldAirFocus } from '../../../lib/air/air-focus.ts';
import { waitForTransportConnected } from '../../../lib/connection/index.ts';
import { onWorkspaceFolderBack } from '../../../lib/connection/workspace-folder.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import * as storage from '../../../lib/storage.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { failWith } from '../../ui/show-failure.ts';
import type { CanvasList } from '../air-context.ts';

type Listing = Pick<CanvasList, 'canvases' | 'binned' | 'canvasId' | 'listError'>;

/** Under a lock, or two windows that open together would each make a first canvas. */
async function listOrMakeFirst(workspaceId: string): Promise<AirCanvasSummary[]> {
  const api = desktopApi();
  const canvases = await api.listAirCanvases(workspaceId);
  if (canvases.length > 0) return canvases;
  // Asks again inside the lock: the window that waited finds the canvas of the one before it, and
  // makes none.
  const makeFirst = async () => {
    if ((await api.listAirCanvases(workspaceId)).length === 0) await api.createAirCanvas(workspaceId, '');
  };
  // Where the browser has no lock manager, the optional call gives undefined and makeFirst runs
  // without a lock.
  await (navigator.locks?.request(`first-canvas:${workspaceId}`, makeFirst) ?? makeFirst());
  return api.listAirCanvases(workspaceId);
}

async function readLists(workspaceId: string) {
  await waitForTransportConnected(desktopApi());
  const binned = desktopApi().listBinnedAirCanvases(workspaceId);
  // A bin that cannot be read counts as empty, while a failure of the canvases themselves fails
  // the whole read.
  const lists = await Promise.all([listOrMakeFirst(workspaceId), binned.catch(() => [])]);
  return { canvases: lists[0], binned: lists[1] };
}

/** The canvases of a workspace, and which of them is open. */
export function useCanvasListing(workspaceId: string): CanvasList {
  const [listing, setListing] = useState<Listing>({ canvases: [], binned: [], canvasId: undefined });
  const current = useLatest(listing);
  const attempts = useRef(0);
  const refresh = useCallback(async () => {
    // Numbers the reads, so that a slow one that was overtaken drops its result or its error.
    const attempt = ++attempts.current;
    try {
      const lists = await readLists(workspaceId);
      if (attempt !== attempts.current) return;
      const remembered =
        heldAirFocus(workspaceId)?.canvasId ?? storage.get(storage.KEYS.airLastCanvas, '', workspaceId);
      // The remembered id is a default, used just while no canvas is open. An id that is not in
      // the list gives way to the first canvas. The new state carries no listError, which clears
      // an earlier one.
      setListing(({ canvasId = remembered }) => {
        const open = lists.canvases.find(({ id }) => id === canvasId) ?? lists.canvases[0];
        return { ...lists, canvasId: open?.id };
      });
    } catch (error) {
      // With a canvas open, a failed refresh leaves the known lists in place and shows nothing.
      if (attempt !== attempts.current || current().canvasId) return;
      setListing((known) => ({ ...known, listError: describeFailure(error) }));
      failWith(i18n.t('air.toastLoadFailed'))(error);
    }
  }, [workspaceId, current]);
  const switchCanvas = useCallback(
    (canvasId: string) => {
      // Set before the read, whose updater then finds this id and keeps it if the list has it.
      setListing((known) => ({ ...known, canvasId }));
      void refresh();
    },
    [refresh],
  );
  useEffect(() => {
    queueMicrotask(() => void refresh());
    const stops = [
      desktopApi().onReconnected(() => void refresh()),
      onWorkspaceFolderBack(() => void refresh()),
      desktopApi().onAirCanvasUpdated((_workspaceId, { canvas }) => {
        // Edits of the content alone cause no read; the list depends on names, icons and what
        // exists.
        const known = current().canvases.find(({ id }) => id === canvas.id);
        if (!known || canvas.deletedAt || known.name !== canvas.name || known.icon !== canvas.icon) void refresh();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [refresh, current]);
  useEffect(() => {
    if (listing.canvasId) storage.set(storage.KEYS.airLastCanvas, listing.canvasId, workspaceId);
  }, [listing.canvasId, workspaceId]);
  return useMemo(() => ({ ...listing, switchCanvas, refresh }), [listing, switchCanvas, refresh]);
}
