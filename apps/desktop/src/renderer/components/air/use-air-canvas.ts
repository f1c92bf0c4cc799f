/*
 * Opens one canvas for a component and gives it the canvas's state together with the operations on
 * it. A CanvasStore is made for each pair of workspace and canvas id; edits and runs are built on
 * that store, and its state comes back through useSyncExternalStore. The effect opens the store
 * and, on the way out, sends what is unsaved before the window goes. Defaults for blocks are read
 * from the workspace settings apart from the store.
 */
import type { AirBlockSettings } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { onSettingsChange } from '../../lib/settings-changes.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { beforeClose } from '../../lib/before-close.ts';
import { createCanvasEdits } from './state/canvas-edits.ts';
import { createCanvasRuns } from './state/canvas-runs.ts';
import { CanvasStore, type AirCanvasState } from './state/canvas-store.ts';

export type { AirOutputs } from './state/canvas-answers.ts';
export type { GroupHeaderPatch } from './state/canvas-edits.ts';
export type { Point } from './state/edit-operations.ts';

export function createAirOperations(store: CanvasStore, getDefaults: () => AirBlockSettings) {
  // These are taken off the store and called without it, so they must not depend on `this`.
  const { workspaceId, canvasId, getState, subscribe, onEdit } = store;
  return {
    workspaceId,
    canvasId,
    getState,
    subscribe,
    onEdit,
    ...createCanvasEdits(store, getDefaults),
    ...createCanvasRuns(store),
  };
}

/** The same for as long as the canvas is open. */
export type AirOperations = ReturnType<typeof createAirOperations>;
export type UseAirCanvasResult = AirCanvasState & AirOperations & { operations: AirOperations };

function useBlockDefaults(workspaceId: string): AirBlockSettings {
  const [defaults, setDefaults] = useState<AirBlockSettings>({});
  useEffect(() => {
    const read = async () => {
      // Missing settings count as an empty object, which leaves each default unset.
      const { permissionMode, model, defaultLlmConnection } =
        (await desktopApi().getWorkspaceSettings(workspaceId)) ?? {};
      setDefaults(
        compact({
          permissionMode: permissionMode ?? undefined,
          model: model || undefined,
          llmConnection: defaultLlmConnection || undefined,
        }),
      );
    };
    // A failed read is reported, and the defaults known so far stay in use.
    const load = () => void read().catch(reportError);
    load();
    return onSettingsChange(load);
  }, [workspaceId]);
  return defaults;
}

/** Without a canvas id it stays loading, and takes no edits. */
export function useAirCanvas(workspaceId: string, canvasId: string | undefined): UseAirCanvasResult {
  // Handed on as a getter, so that operations ask for the defaults when they need them and not
  // when they are built.
  const getDefaults = useLatest(useBlockDefaults(workspaceId));
  const store = useMemo(() => new CanvasStore(workspaceId, canvasId ?? ''), [workspaceId, canvasId]);
  const operations = useMemo(() => createAirOperations(store, getDefaults), [store, getDefaults]);
  useEffect(() => {
    if (!store.canvasId) return undefined;
    const close = store.open();
    const send = () => store.saver.sendAtOnce();
    // Closing can wait for a promise, so here the edits are sent and then flushed before the
    // answer is true.
    const stopKeeping = beforeClose(() => {
      send();
      return store.saver.flush().then(() => true);
    });
    // A page that is being hidden waits for nothing, so this just sends.
    window.addEventListener('pagehide', send);
    return () => {
      stopKeeping();
      window.removeEventListener('pagehide', send);
      close();
    };
  }, [store]);
  const state = useSyncExternalStore(store.subscribe, store.getState);
  // The outer object is new with each state, but `operations` stays the same; depend on that one
  // where the state does not matter.
  return useMemo(() => ({ ...state, ...operations, operations }), [state, operations]);
}
