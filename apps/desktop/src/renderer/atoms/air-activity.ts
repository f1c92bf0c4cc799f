import type { ActiveAirNode } from '@velto/shared/air/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { atom } from 'jotai';
import { isSameJson } from '@velto/shared/utils/same';
import {
  onePerConversation,
  withLiveNodes,
  withoutExpired,
  type AirNotification,
  type SeenAirNode,
} from '../lib/air/air-activity.ts';
import { desktopApi } from '../lib/desktop-api.ts';

/** Follows the engine's list. A timer runs only while something lingers. */
function followActiveNodes(show: (nodes: SeenAirNode[]) => void): () => void {
  const api = desktopApi();
  let seen: SeenAirNode[] = [];
  let lists = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const publish = (nodes: SeenAirNode[]) => {
    if (!isSameJson(nodes, seen)) show(onePerConversation(nodes));
    seen = nodes;
    clearTimeout(timer);
    const next = Math.min(...seen.map(({ expiresAt = Infinity }) => expiresAt));
    if (next < Infinity) timer = setTimeout(() => publish(withoutExpired(seen, next)), next - Date.now());
  };
  const take = (live: ActiveAirNode[]) => {
    lists++;
    publish(withLiveNodes(seen, live, Date.now()));
  };
  const ask = () => {
    const before = lists;
    // A push that came meanwhile is newer; after a failure the pushes alone keep the list.
    api.getActiveAirNodes().then(
      (live) => lists === before && take(live),
      () => undefined,
    );
  };
  ask();
  const stops = [api.onAirActiveNodesChanged(take), api.onReconnected(ask)];
  return () => {
    lists++;
    clearTimeout(timer);
    for (const stop of stops) stop();
    show([]);
  };
}

/** The chats and blocks that work, wait or have just ended, in all workspaces. */
export const activeAirNodesAtom = atom<SeenAirNode[]>([]);
activeAirNodesAtom.onMount = (show) =>
  desktopApi().isChannelAvailable(RPC_CHANNELS.air.GET_ACTIVE_NODES) ? followActiveNodes(show) : undefined;

export const waitingAirNodeCountAtom = atom((get) => get(activeAirNodesAtom).filter((node) => node.needsAction).length);

/** The newest first. */
export const notificationsAtom = atom<AirNotification[]>([]);
export const unreadNotificationCountAtom = atom((get) => get(notificationsAtom).filter(({ readAt }) => !readAt).length);
