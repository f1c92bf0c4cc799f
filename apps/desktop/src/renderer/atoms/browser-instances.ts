import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { atom } from 'jotai';

export const browserInstancesMapAtom = atom<ReadonlyMap<string, BrowserInstanceInfo>>(new Map());
export const browserInstancesAtom = atom((get) => [...get(browserInstancesMapAtom).values()]);
export const browserInstanceCountAtom = atom((get) => get(browserInstancesMapAtom).size);
export const activeBrowserInstanceIdAtom = atom<string | null>(null);
export const activeBrowserInstanceAtom = atom(
  (get) => get(browserInstancesMapAtom).get(get(activeBrowserInstanceIdAtom) ?? '') ?? null,
);

/** A push that was on its way when its window closed must not bring it back; only a full listing does. */
export const removedBrowserInstanceIdsAtom = atom<ReadonlySet<string>>(new Set<string>());

export const updateBrowserInstanceAtom = atom(null, (get, set, info: BrowserInstanceInfo) => {
  if (get(removedBrowserInstanceIdsAtom).has(info.id)) return;
  set(browserInstancesMapAtom, (all) => new Map(all).set(info.id, info));
});

export const removeBrowserInstanceAtom = atom(null, (_get, set, id: string) => {
  set(browserInstancesMapAtom, (all) => new Map([...all].filter(([other]) => other !== id)));
  set(removedBrowserInstanceIdsAtom, (ids) => new Set(ids).add(id));
});

export const setBrowserInstancesAtom = atom(null, (_get, set, list: BrowserInstanceInfo[]) => {
  const all = new Map(list.map((info) => [info.id, info]));
  set(browserInstancesMapAtom, all);
  set(removedBrowserInstanceIdsAtom, (ids) => new Set([...ids].filter((id) => !all.has(id))));
});

/** A remote workspace has two ids: its agents' windows carry the one that it has on their server. */
export function filterInstancesForWorkspace(
  instances: BrowserInstanceInfo[],
  localId: string | null | undefined,
  remoteId: string | null | undefined,
): BrowserInstanceInfo[] {
  if (!localId && !remoteId) return instances;
  return instances.filter(({ workspaceId }) => !workspaceId || workspaceId === localId || workspaceId === remoteId);
}
