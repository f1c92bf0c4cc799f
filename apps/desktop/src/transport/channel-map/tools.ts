/*
 * Tabulates the requests for sources, permissions, skills and the catalogue. Sources, default
 * permissions and skills each have a listener for changes, while the catalogue has a refresh
 * request and no listener here.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * Entries are grouped by use, not by channel group. Signing out of a source goes through
 * `oauth.REVOKE`, and permissions come from three places: `sources` for one source, `workspace`
 * for a workspace and `permissions` for the defaults. Look up the channel here before searching
 * for its handler by the method's name.
 */
export const tools = {
  getSources: invoke(C.sources.GET),
  getSourceProblems: invoke(C.sources.GET_PROBLEMS),
  createSource: invoke(C.sources.CREATE),
  deleteSource: invoke(C.sources.DELETE),
  renameSource: invoke(C.sources.RENAME),
  saveSourceCredentials: invoke(C.sources.SAVE_CREDENTIALS),
  saveSourceEnvSecrets: invoke(C.sources.SAVE_ENV_SECRETS),
  signOutOfSource: invoke(C.oauth.REVOKE),
  setSourceCost: invoke(C.sources.SET_COST),
  getSourcePermissions: invoke(C.sources.GET_PERMISSIONS),
  getSourceMcpTools: invoke(C.sources.GET_MCP_TOOLS),
  browserConnectorSignIn: invoke(C.sources.BROWSER_SIGN_IN),
  onSourcesChanged: listener(C.sources.CHANGED),

  getWorkspacePermissions: invoke(C.workspace.GET_PERMISSIONS),
  getDefaultPermissions: invoke(C.permissions.GET_DEFAULTS),
  setPermissionDenied: invoke(C.permissions.SET_DENIED),
  onDefaultPermissionsChanged: listener(C.permissions.DEFAULTS_CHANGED),

  getSkills: invoke(C.skills.GET),
  getSkillFiles: invoke(C.skills.GET_FILES),
  createSkill: invoke(C.skills.CREATE),
  deleteSkill: invoke(C.skills.DELETE),
  renameSkill: invoke(C.skills.RENAME),
  openSkillInEditor: invoke(C.skills.OPEN_EDITOR),
  openSkillInFinder: invoke(C.skills.OPEN_FINDER),
  onSkillsChanged: listener(C.skills.CHANGED),

  getCatalog: invoke(C.catalog.GET),
  refreshCatalog: invoke(C.catalog.REFRESH),
  getLogoUrl: invoke(C.logo.GET_URL),
  getCredentialHealth: invoke(C.credentials.HEALTH_CHECK),
} satisfies ChannelMap;
