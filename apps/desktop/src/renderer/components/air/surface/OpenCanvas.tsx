/*
 * Sets up the state and commands of the plane for one loaded canvas and draws the plane with its
 * tools. The canvas stays the source: each change of it, or of the open folder, derives the cards
 * again and writes them to the plane's own store. The commands work on that state, the canvas
 * operations and React Flow together, and the parent gets them through a ref, with stepBack added
 * for Escape.
 */
import { ReactFlowProvider, useReactFlow } from '@xyflow/react';
import { useSetAtom } from 'jotai';
import { useEffect, useImperativeHandle, useMemo, useState, type Ref } from 'react';
import { isSameList } from '@velto/shared/utils/same';
import { airPanelAtom } from '../../../atoms/air.ts';
import { useAir, type PlaneHandle } from '../air-context.ts';
import { AirFolderPill } from '../frames/AirFolderPill.tsx';
import { NodeViewers } from '../node/viewers/NodeViewers.tsx';
import { AirPlane } from '../plane/AirPlane.tsx';
import { cardsOf, FOLDERS_ENABLED } from '../plane/cards.ts';
import { createPlaneCommands, PlaneCommandsContext, type PlaneCommands } from '../plane/plane-commands.ts';
import { createPlaneState, PlaneStateContext, type PlaneState } from '../plane/plane-state.ts';
import { uncoverOpened } from '../plane/plane-view.ts';
import type { AirOperations } from '../use-air-canvas.ts';
import { AirSelectionBar } from './AirSelectionBar.tsx';
import { AirToolbar } from './AirToolbar.tsx';
import { EmptyPlane } from './plane-notices.tsx';

export interface OpenCanvasHandle extends PlaneHandle {
  /** Ends the writing of a prompt, the selection or the zoom, and tells whether there was any. */
  stepBack: () => boolean;
}

/** Not by way of React, so that a command finds the card that it has just made. */
function followCanvas({ store, ...atoms }: PlaneState, air: AirOperations): void {
  const { canvas, outputs } = air.getState();
  // The cards from last time go back into cardsOf, which keeps the unchanged ones as the same
  // objects. That is what lets the comparison below detect that nothing changed and skip the
  // write.
  const known = store.get(atoms.cards);
  // Looked up in the canvas rather than taken as held, so a folder that no longer exists counts as
  // no folder.
  const folderId = canvas.folders?.find(({ id }) => id === store.get(atoms.folderId))?.id;
  const cards = cardsOf(canvas, outputs, known, { showsFolders: FOLDERS_ENABLED, folderId });
  if (isSameList(cards, known)) return;
  store.set(atoms.cards, cards);
  // Both ids name a card, so they are cleared once that card is gone.
  for (const held of [atoms.zoomedId, atoms.editingId]) {
    if (!cards.some(({ id }) => id === store.get(held))) store.set(held, undefined);
  }
}

/**
 * Undoes one layer per call. With a prompt being written in a zoomed chat, the first call ends the
 * writing and selects the card, the second clears the selection, the third leaves the zoom, and
 * the fourth returns false.
 */
function stepBack({ store, ...atoms }: PlaneState, plane: PlaneCommands): boolean {
  const written = store.get(atoms.editingId);
  if (written) {
    plane.stopEditing();
    plane.select([written]);
  } else if (store.get(atoms.selectedCards).length > 0) plane.select([]);
  else if (store.get(atoms.zoomedId)) plane.leaveZoomed();
  else return false;
  return true;
}

function Canvas({ ref }: { ref: Ref<OpenCanvasHandle> }) {
  const air = useAir().operations;
  const flow = useReactFlow();
  // Made once and filled right away, so that the first render already has its cards.
  const [state] = useState(() => {
    const made = createPlaneState();
    followCanvas(made, air);
    return made;
  });
  const plane = useMemo(() => createPlaneCommands(state, air, flow), [state, air, flow]);
  useEffect(() => {
    const { store, zoomedId } = state;
    const follow = () => {
      // Has to be read before followCanvas, which may clear the zoomed id.
      const wasZoomed = store.get(zoomedId) !== undefined;
      followCanvas(state, air);
      // The chat that filled the window has gone, and left bare ground there.
      if (wasZoomed && !store.get(zoomedId)) plane.showAll();
    };
    const stops = [air.subscribe(follow), store.sub(state.folderId, follow)];
    // Catches up with changes made between the first render and the subscription.
    follow();
    return () => {
      for (const stop of stops) stop();
    };
  }, [state, air, plane]);
  const setPanel = useSetAtom(airPanelAtom);
  useEffect(() => uncoverOpened(state, () => setPanel(null)), [state, setPanel]);
  useImperativeHandle(ref, () => ({ ...plane, stepBack: () => stepBack(state, plane) }), [state, plane]);
  return (
    <PlaneStateContext value={state}>
      <PlaneCommandsContext value={plane}>
        <AirPlane />
        <EmptyPlane />
        <AirSelectionBar />
        <AirToolbar />
        <NodeViewers />
        {FOLDERS_ENABLED && <AirFolderPill />}
      </PlaneCommandsContext>
    </PlaneStateContext>
  );
}

/** One loaded canvas on the plane, with its tools. */
export function OpenCanvas({ ref }: { ref: Ref<OpenCanvasHandle> }) {
  // The provider has to stand outside Canvas, because useReactFlow there reads from it.
  return (
    <ReactFlowProvider>
      <Canvas ref={ref} />
    </ReactFlowProvider>
  );
}
