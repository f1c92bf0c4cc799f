import { RPC_CHANNELS as C, type RpcChannel } from './channels.ts';

/**
 * What concerns this machine, its windows and its application-wide settings: a window sends these to its own host,
 * whichever server its workspace lives on. Everything else follows the workspace.
 */
export const LOCAL_ONLY_CHANNELS: ReadonlySet<string> = new Set<RpcChannel>([
  ...Object.values(C.remote),
  ...Object.values(C.workspaces),
  ...Object.values(C.window),
  ...Object.values(C.dialog),
  ...Object.values(C.auth),
  ...Object.values(C.shell),
  ...Object.values(C.terminal),
  ...Object.values(C.voice),
  ...Object.values(C.catalog),
  ...Object.values(C.system),
  ...Object.values(C.theme),
  ...Object.values(C.update),
  ...Object.values(C.releaseNotes),
  ...Object.values(C.badge),
  ...Object.values(C.menu),
  ...Object.values(C.deeplink),
  ...Object.values(C.notification),
  ...Object.values(C.input),
  ...Object.values(C.power),
  ...Object.values(C.appearance),
  ...Object.values(C.caching),
  ...Object.values(C.rtk),
  ...Object.values(C.tools),
  ...Object.values(C.browserPane),
  ...Object.values(C.gitbash),
  ...Object.values(C.debug),
  C.air.GET_ACTIVE_NODES,
  C.air.ACTIVE_NODES_CHANGED,
  C.file.OPEN_DIALOG,
  // Drafts hold paths of this machine, also in a window on a remote workspace.
  C.file.READ_USER_ATTACHMENT,
  // Another machine's server outlives this window.
  C.sessions.SAVE_ALL,
  // A window lists its host's workspaces, under ids that another server doesn't know.
  C.sessions.GET_UNREAD_SUMMARY,
  C.sessions.UNREAD_SUMMARY_CHANGED,
  C.skills.OPEN_EDITOR,
  C.skills.OPEN_FINDER,
  C.sources.BROWSER_SIGN_IN,
  C.onboarding.GET_AUTH_STATE,
  C.onboarding.VALIDATE_MCP,
  C.onboarding.START_MCP_OAUTH,
  C.onboarding.DEFER_SETUP,
  C.settings.GET_NETWORK_PROXY,
  C.settings.SET_NETWORK_PROXY,
  C.settings.GET_SERVER_CONFIG,
  C.settings.SET_SERVER_CONFIG,
  C.settings.GET_SERVER_STATUS,
]);

export function isLocalOnly(channel: string): boolean {
  return LOCAL_ONLY_CHANNELS.has(channel);
}
