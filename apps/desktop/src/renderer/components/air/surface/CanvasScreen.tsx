/*
 * Holds a workspace's open canvas together and shares it with everything around the plane. The
 * listing decides which canvas is open, useAirCanvas loads it, and three contexts pass on the
 * list, the canvas and the actions. Actions that need the plane reach it through a ref, which is
 * empty while the canvas loads or has failed. Requests to focus a node switch the canvas first and
 * fly to the node once it has loaded.
 */
import { useStore } from 'jotai';
import { useCallback, useEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { useAction } from '../../../actions/registry.tsx';
import { airCrystallisingAtom, airPanelAtom, airSchedulingAtom, showCardsOf } from '../../../atoms/air.ts';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { dropHeldAirFocus, heldAirFocus, onAirFocus } from '../../../lib/air/air-focus.ts';
import { AirActionsContext, AirContext, CanvasListContext, type AirActions, type CanvasList } from '../air-context.ts';
import { useEscapeOrder } from '../plane/use-plane-keys.ts';
import { useAirCanvas, type UseAirCanvasResult } from '../use-air-canvas.ts';
import { AirNodeNavigator } from './AirNodeNavigator.tsx';
import { AirTrash } from './AirTrash.tsx';
import { OpenCanvas, type OpenCanvasHandle } from './OpenCanvas.tsx';
import { LoadFailure, LoadingPlane } from './plane-notices.tsx';
import { useCanvasListing } from './use-canvas-listing.ts';

interface CanvasScreenProps {
  /** Takes the last Escape. */
  onClose?: () => void;
  /** What stands above the plane. Tab comes there first. */
  bar: ReactNode;
  /** What else stands around the plane. */
  children: ReactNode;
}

/** Opens the canvas of a node that was asked for from outside, and then flies to the node. */
function useFocusRequests(air: UseAirCanvasResult, actions: AirActions, { switchCanvas }: CanvasList): void {
  const { workspaceId, canvasId, loading } = air;
  // Starts from a request that was held before this component was there to listen.
  const [target, setTarget] = useState(() => heldAirFocus(workspaceId));
  useEffect(
    () =>
      onAirFocus((wanted) => {
        if (wanted.workspaceId !== workspaceId) return;
        switchCanvas(wanted.canvasId);
        // The copy is a new object, so asking for the same node twice still sets off the effect
        // below.
        setTarget({ ...wanted });
      }),
    [workspaceId, switchCanvas],
  );
  useEffect(() => {
    if (!target || loading) return undefined;
    // The plane takes its size first.
    const frame = requestAnimationFrame(() => {
      // A group takes precedence over the block. If another canvas is open by now, nothing moves,
      // but the request is dropped all the same.
      if (target.canvasId === canvasId && target.groupId) actions.zoomToGroup(target.groupId);
      else if (target.canvasId === canvasId) actions.goToBlock(target.blockId);
      // Otherwise the next mount would pick up the same held request and fly there again.
      dropHeldAirFocus();
      setTarget(undefined);
    });
    // If the canvas or its loading state changes before the frame comes, the jump is called off
    // and the effect decides anew.
    return () => cancelAnimationFrame(frame);
  }, [target, loading, canvasId, actions]);
}

/** The plane with the open canvas on it. */
export function CanvasScreen({ onClose, bar, children }: CanvasScreenProps) {
  const store = useStore();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  showCardsOf(useActiveWorkspace());
  const list = useCanvasListing(workspaceId);
  const air = useAirCanvas(workspaceId, list.canvasId);
  const plane = useRef<OpenCanvasHandle>(null);
  // The ref is read at the time of the call, so the object stays the same until the operations
  // change. Without a mounted plane these calls do nothing, and createAt answers with an empty
  // string.
  const actions = useMemo<AirActions>(
    () => ({
      ...air.operations,
      zoomToGroup: (groupId) => plane.current?.zoomToGroup(groupId),
      goToBlock: (blockId) => plane.current?.goToBlock(blockId),
      showNewBlocks: (blockIds) => plane.current?.showNewBlocks(blockIds),
      createAt: (point, kind) => plane.current?.createAt(point, kind) ?? '',
    }),
    [air.operations],
  );
  useFocusRequests(air, actions, list);
  // stepBack answers false when there was nothing to end, or when no plane is mounted, which
  // leaves the Escape to onClose.
  useEscapeOrder(
    useCallback(() => plane.current?.stepBack() ?? false, []),
    onClose,
  );
  useAction('canvas.undo', air.undo);
  useAction('canvas.redo', air.redo);
  // All the work is in the cleanup, which runs when the canvas changes or the screen goes away.
  // The two atoms would otherwise still point into the canvas that was left. Of the panels only
  // the bin is closed; the chats panel stays open across canvases.
  useEffect(
    () => () => {
      store.set(airCrystallisingAtom, null);
      store.set(airSchedulingAtom, null);
      if (store.get(airPanelAtom) === 'bin') store.set(airPanelAtom, null);
    },
    [store, list.canvasId],
  );
  const error = list.listError ?? air.loadError;
  // The key remounts OpenCanvas for each canvas, so no selection or zoom carries over. A retry
  // reloads the canvas if one is chosen, and otherwise fetches the list.
  return (
    <CanvasListContext value={list}>
      <AirContext value={air}>
        <AirActionsContext value={actions}>
          {bar}
          {error === undefined && (air.loading ? <LoadingPlane /> : <OpenCanvas key={air.canvasId} ref={plane} />)}
          {error !== undefined && (
            <LoadFailure message={error} onRetry={() => void (list.canvasId ? air.reload() : list.refresh())} />
          )}
          {children}
          <AirNodeNavigator />
          <AirTrash />
        </AirActionsContext>
      </AirContext>
    </CanvasListContext>
  );
}
