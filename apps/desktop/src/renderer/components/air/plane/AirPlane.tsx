import { takeFocus } from '@velto/ui/focus';
import { Background, ReactFlow, SelectionMode, useViewportStore, type NodeProps } from '@xyflow/react';
import { useCallback, useDeferredValue, useEffect, useState, type CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import * as storage from '../../../lib/storage.ts';
import { useAirActions } from '../air-context.ts';
import { AirFrames } from '../frames/AirFrames.tsx';
import { AirEdge, ArrowDefinition, PendingEdge } from './AirEdges.tsx';
import { DistantCard, DistantLinks } from './distant.tsx';
import { DraggableBlock } from './DraggableBlock.tsx';
import { CHAT_ZOOM, isOnScreen, MAX_ZOOM, MIN_ZOOM, type Viewport } from './geometry.ts';
import { coarseScale, LOD_SCALE } from './node-lod.ts';
import { usePlaneCommands } from './plane-commands.ts';
import { usePlaneState, usePlaneValue } from './plane-state.ts';
import { overviewOf, planeElement, screenSize } from './plane-view.ts';
import './plane.css';
import { PlaneMenu } from './PlaneMenu.tsx';
import { useFlowEdges, useFlowNodes, useNodeChanges, type CardNode } from './use-flow-elements.ts';
import { useKeysOfOpened } from './use-keys-of-opened.ts';
import { usePlaneKeys } from './use-plane-keys.ts';
import { usePlanePointer } from './use-plane-pointer.ts';

const MAX_UNIT = 4;

/** One type of node: for each that changes its type the library has the whole page laid out anew. */
const PlaneCard = (props: NodeProps<CardNode>) =>
  props.data.isDistant ? <DistantCard {...props} /> : <DraggableBlock {...props} />;

const FLOW_OPTIONS = {
  nodeTypes: { card: PlaneCard },
  edgeTypes: { link: AirEdge },
  connectionLineComponent: PendingEdge,
  minZoom: MIN_ZOOM,
  maxZoom: MAX_ZOOM,
  onlyRenderVisibleElements: true,
  panOnScroll: true,
  panOnScrollSpeed: 1,
  zoomOnDoubleClick: false,
  selectionMode: SelectionMode.Partial,
  selectNodesOnDrag: false,
  nodeDragThreshold: 4,
  paneDragThreshold: 3,
  connectOnClick: false,
  noDragClassName: 'nodrag, [data-no-dnd="true"]',
  multiSelectionKeyCode: ['Shift', 'Meta', 'Control'],
  // The library's own keys would delete without the bin, and take the space bar from buttons.
  deleteKeyCode: null,
  panActivationKeyCode: null,
  disableKeyboardA11y: true,
  nodesFocusable: false,
  edgesFocusable: false,
  proOptions: { hideAttribution: true },
};

const isViewport = (view?: Partial<Viewport> | null): view is Viewport =>
  [view?.x, view?.y, view?.zoom].every(Number.isFinite);

/** The view is remembered for each canvas, with the chat that it was zoomed into. */
function useRememberedView() {
  const { store, boxes, scale, zoomedId } = usePlaneState();
  const { workspaceId, canvasId } = useAirActions();
  const key = `${workspaceId}:${canvasId}`;
  const [defaultViewport] = useState(() => {
    const stored = storage.get<Viewport | null>(storage.KEYS.airViewport, null, key);
    const all = [...store.get(boxes).values()];
    // Panned away from everything, or last seen in a larger window, it would look like an empty canvas.
    const isLost = (view: Viewport) => all.length > 0 && !all.some((box) => isOnScreen(box, screenSize(), view));
    const viewport = isViewport(stored) && !isLost(stored) ? stored : overviewOf(all);
    store.set(scale, coarseScale(viewport.zoom));
    const remembered = storage.get(storage.KEYS.airZoom, '', key);
    if (store.get(boxes).has(remembered) && !store.get(zoomedId)) store.set(zoomedId, remembered);
    return viewport;
  });
  useEffect(
    () => store.sub(zoomedId, () => storage.set(storage.KEYS.airZoom, store.get(zoomedId) ?? '', key)),
    [store, zoomedId, key],
  );
  const onMove = useCallback(
    (byUser: unknown, view: Viewport) => {
      store.set(scale, coarseScale(view.zoom));
      const opened = store.get(boxes).get(store.get(zoomedId) ?? '');
      // Any earlier, the chat would grow to its own size in view, and its composer slip below the toolbar.
      const isLeft = view.zoom !== CHAT_ZOOM || (opened && !isOnScreen(opened, screenSize(), view));
      if (byUser && isLeft) store.set(zoomedId, undefined);
    },
    [store, boxes, scale, zoomedId],
  );
  const onMoveEnd = useCallback(
    (_event: unknown, viewport: Viewport) => {
      storage.set(storage.KEYS.airViewport, viewport, key);
    },
    [key],
  );
  return { defaultViewport, onMove, onMoveEnd };
}

/** Pans, zooms, drags and connects. */
export function AirPlane() {
  const { t } = useTranslation();
  const plane = usePlaneCommands();
  const pointer = usePlanePointer();
  const view = useRememberedView();
  const scale = usePlaneValue((state) => state.scale);
  // The connections change their look a frame after the cards, which is work enough for one.
  const isDistant = useDeferredValue(usePlaneValue((state) => state.isDistant));
  const size = useViewportStore(({ width, height }) => `${width} ${height}`);
  usePlaneKeys();
  useKeysOfOpened();
  useEffect(() => plane.centreZoomed(true), [plane, size]);
  useEffect(() => {
    if (document.activeElement?.closest('body > #root [inert]') || document.activeElement === document.body) {
      takeFocus(planeElement());
      plane.writeIn();
    }
  }, [plane]);
  return (
    <PlaneMenu>
      <div
        data-air-plane
        data-awaits-composer={usePlaneValue((state) => state.zoomedId) !== undefined || undefined}
        role="application"
        aria-label={t('air.canvas')}
        tabIndex={0}
        className="absolute inset-0 outline-none"
        style={{ '--air-unit': Math.min(1 / scale, MAX_UNIT) } as CSSProperties}
        {...pointer.guards}
        onPointerDownCapture={pointer.leaveText}
        onDoubleClick={pointer.createChat}
        onDrop={pointer.dropFiles}
      >
        <ArrowDefinition />
        <ReactFlow
          {...FLOW_OPTIONS}
          {...view}
          nodes={useFlowNodes()}
          edges={useFlowEdges(isDistant)}
          onNodesChange={useNodeChanges()}
          onNodeClick={pointer.leaveForCard}
          onNodeDragStop={pointer.endDrag}
          onConnectEnd={pointer.endConnection}
          onPaneClick={() => {
            // The press that pans the plane never reaches the browser, which would do this.
            getSelection()?.removeAllRanges();
            plane.stopEditing();
          }}
        >
          {scale >= LOD_SCALE && <Background gap={32} size={2} color="var(--line-strong)" />}
          <AirFrames />
          {isDistant && <DistantLinks />}
        </ReactFlow>
      </div>
    </PlaneMenu>
  );
}
