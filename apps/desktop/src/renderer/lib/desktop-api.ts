import type { ClientApi } from '../../transport/client-api.ts';

/** Every call goes through the window's object, so that a page without the bridge fails at the call and not at load. */
export const desktopApi = (): ClientApi => globalThis.desktopAPI;

export type DesktopApi = ClientApi;
export type { WorkspaceSettings } from '@velto/shared/protocol/host';
