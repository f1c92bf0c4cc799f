import type { AirCanvasSummary } from '@velto/shared/air/spec';
import { createContext, useContext, type Context } from 'react';
import type { AirOperations, Point, UseAirCanvasResult } from './use-air-canvas.ts';

export type NodeKind = 'chat' | 'block';

export interface PlaneHandle {
  /** Fills the window with a chat. */
  zoomToGroup: (groupId: string) => void;
  /** Brings a block, or the chat that holds it, into view and selects it. */
  goToBlock: (blockId: string) => void;
  /** Brings into view what the assistant has made. */
  showNewBlocks: (blockIds: readonly string[]) => void;
  /** Makes an empty chat or block, without a point on free ground, and answers the block's id. */
  createAt: (point: Point | undefined, kind: NodeKind) => string;
}

export type AirActions = AirOperations & PlaneHandle;

export interface CanvasList {
  /** The most recently changed first. */
  canvases: AirCanvasSummary[];
  binned: AirCanvasSummary[];
  canvasId: string | undefined;
  listError?: string;
  switchCanvas: (canvasId: string) => void;
  /** Lists again. If the open canvas is gone the next one opens, and a workspace without any gets one. */
  refresh: () => Promise<void>;
}

export const AirContext = createContext<UseAirCanvasResult | null>(null);
export const AirActionsContext = createContext<AirActions | null>(null);
export const CanvasListContext = createContext<CanvasList | null>(null);

function useRequired<T>(context: Context<T | null>): T {
  const value = useContext(context);
  if (!value) throw new Error('This can only be used on the canvas');
  return value;
}

/** Changes with every edit: not for nodes, of which there are hundreds. */
export const useAir = (): UseAirCanvasResult => useRequired(AirContext);
/** The same for as long as the canvas is open. */
export const useAirActions = (): AirActions => useRequired(AirActionsContext);
export const useCanvasList = (): CanvasList => useRequired(CanvasListContext);
