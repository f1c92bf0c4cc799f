import { BRIDGE_EVENT } from '../../shared/bridge-event.ts';
import type { ClientApi } from '../../transport/client-api.ts';

/** Every call goes through the window's object, so that a page without the bridge fails at the call and not at load. */
export const desktopApi = (): ClientApi => globalThis.desktopAPI;

/** Completes once the page has its bridge. That of the first window loads while the engines start. */
export async function bridgeCame(): Promise<void> {
  if (!('desktopAPI' in globalThis)) await new Promise((done) => addEventListener(BRIDGE_EVENT, done, { once: true }));
}

export type DesktopApi = ClientApi;
export type { WorkspaceSettings } from '@velto/shared/protocol/host';
