import { chosenChannels } from './channel-choice.ts';
import { RPC_CHANNELS } from './channels.ts';
import { WINDOW_ACTS } from './own-windows.ts';

type Groups = typeof RPC_CHANNELS;

/**
 * Where a window sends each group of channels: to its own host ('here') what concerns this machine, its windows and its
 * application-wide settings, and to the server that its workspace lives on all else. Of a group that has both, the list
 * names what stays here.
 */
const ROUTES: { [Group in keyof Groups]: 'here' | 'workspace' | readonly (keyof Groups[Group])[] } = {
  // A window lists its host's workspaces, under ids that another server doesn't know, and that server outlives it.
  sessions: ['GET_UNREAD_SUMMARY', 'UNREAD_SUMMARY_CHANGED', 'SAVE_ALL'],
  drafts: 'workspace',
  transfer: 'workspace',
  // Drafts hold paths of this machine, also in a window on a remote workspace. A check costs no slow line anything.
  file: ['OPEN_DIALOG', 'READ_USER_ATTACHMENT', 'CHECK_ATTACHMENT'],
  fs: 'workspace',
  dialog: 'here',
  git: 'workspace',

  workspace: 'workspace',
  workspaces: 'here',
  server: 'workspace',
  remote: 'here',
  resources: 'workspace',

  settings: ['GET_NETWORK_PROXY', 'SET_NETWORK_PROXY', 'GET_SERVER_CONFIG', 'SET_SERVER_CONFIG', 'GET_SERVER_STATUS'],
  preferences: 'workspace',
  input: 'here',
  appearance: 'here',
  caching: 'here',
  tools: 'here',
  power: 'here',
  rtk: 'here',
  theme: 'here',

  credentials: 'workspace',
  auth: 'here',
  onboarding: ['GET_AUTH_STATE', 'VALIDATE_MCP', 'START_MCP_OAUTH', 'DEFER_SETUP'],
  chatgpt: 'workspace',
  llmConnections: 'workspace',

  sources: ['BROWSER_SIGN_IN'],
  permissions: 'workspace',
  oauth: 'workspace',
  skills: ['OPEN_EDITOR', 'OPEN_FINDER'],
  colleagues: 'workspace',
  catalog: 'here',
  logo: 'workspace',
  toolIcons: 'workspace',
  browserPane: 'here',
  terminal: 'here',
  voice: 'here',

  labels: 'workspace',
  statuses: 'workspace',
  views: 'workspace',
  projects: 'workspace',
  folders: 'workspace',
  projectFolders: 'workspace',
  entityFolders: 'workspace',

  automations: 'workspace',
  triggers: 'workspace',
  tasks: 'workspace',
  flows: 'workspace',
  air: ['GET_ACTIVE_NODES', 'ACTIVE_NODES_CHANGED'],
  messaging: 'workspace',

  window: 'here',
  system: 'here',
  shell: 'here',
  gitbash: 'here',
  debug: 'here',
  releaseNotes: 'here',
  deeplink: 'here',
  update: 'here',
  badge: 'here',
  notification: 'here',
  menu: 'here',
};

export const LOCAL_ONLY_CHANNELS: ReadonlySet<string> = new Set(
  Object.entries<'here' | 'workspace' | readonly string[]>(ROUTES).flatMap(([group, route]) => {
    const channels: Record<string, string> = RPC_CHANNELS[group as keyof Groups];
    if (route === 'workspace') return [];
    return route === 'here' ? Object.values(channels) : route.map((name) => channels[name]!);
  }),
);

export function isLocalOnly(channel: string): boolean {
  return LOCAL_ONLY_CHANNELS.has(channel);
}

/**
 * What a window that is no more than a client of a named server asks of its own host all the same: whatever acts on the
 * window, on the program that shows it, and on the links and files that its user chooses here.
 */
const OF_THE_WINDOW = chosenChannels({
  window: [...WINDOW_ACTS, 'CLOSE_REQUESTED', 'FOCUS_STATE'],
  menu: 'all',
  deeplink: 'all',
  notification: 'all',
  update: 'all',
  shell: ['OPEN_URL'],
  file: ['OPEN_DIALOG', 'READ_USER_ATTACHMENT', 'CHECK_ATTACHMENT'],
});

export const isOfTheWindow = (channel: string): boolean => OF_THE_WINDOW.has(channel);
