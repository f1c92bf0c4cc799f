import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { desktopApi } from '../desktop-api.ts';

/** An older server has none. */
export const hasCanvas = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.air.LIST_CANVASES);

export interface AirFocusTarget {
  workspaceId: string;
  canvasId: string;
  groupId?: string;
  blockId: string;
}

type Listener = (target: AirFocusTarget) => void;

const HELD_KEY = 'velto-air-focus';
const listeners = new Set<Listener>();

/** Asks an open canvas to bring a node into view. */
export function requestAirFocus(target: AirFocusTarget): void {
  for (const listener of listeners) listener(target);
}

export function onAirFocus(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** For a canvas that is yet to open, also after the reload that a switch of workspace is. */
export const holdAirFocus = (target: AirFocusTarget): void => sessionStorage.setItem(HELD_KEY, JSON.stringify(target));
export const dropHeldAirFocus = (): void => sessionStorage.removeItem(HELD_KEY);

export function heldAirFocus(workspaceId: string): AirFocusTarget | undefined {
  const target = JSON.parse(sessionStorage.getItem(HELD_KEY) ?? 'null') as AirFocusTarget | null;
  return target?.workspaceId === workspaceId ? target : undefined;
}

const ROUTE_PREFIX = 'air:';

/** A system notification carries one text, its route; the canvas has no routes, so it spells the node. */
export const airFocusRoute = ({ workspaceId, canvasId, groupId, blockId }: AirFocusTarget): string =>
  ROUTE_PREFIX + JSON.stringify({ workspaceId, canvasId, groupId, blockId });

export const parseAirFocusRoute = (route = ''): AirFocusTarget | undefined =>
  route.startsWith(ROUTE_PREFIX) ? (JSON.parse(route.slice(ROUTE_PREFIX.length)) as AirFocusTarget) : undefined;
