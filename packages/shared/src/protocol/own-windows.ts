import { type ChannelChoice, chosenChannels } from './channel-choice.ts';

/** What acts on the window that asks. */
export const WINDOW_ACTS = [
  'OPEN_WORKSPACE',
  'OPEN_SESSION_IN_NEW_WINDOW',
  'CLOSE',
  'CONFIRM_CLOSE',
  'CANCEL_CLOSE',
  'ANSWER_LEAVING',
  'SET_TRAFFIC_LIGHTS',
  'GET_FOCUS_STATE',
  'IS_DRAWING',
  'DRAW_ANEW',
] as const;

/**
 * What ends, resets or reveals something of the server's machine, or opens and operates its windows and programs: the
 * server serves it to its own windows only. Whoever connects from elsewhere has the token, yet is often another person,
 * and finds these missing as on a server without windows. A window that is no more than a client gets its workspaces,
 * themes and settings from the server, so all else stays open.
 */
const FOR_OWN_WINDOWS: ChannelChoice = {
  auth: ['LOGOUT'],
  llmConnections: ['GET_API_KEY'],
  settings: ['GET_NETWORK_PROXY', 'SET_NETWORK_PROXY', 'GET_SERVER_CONFIG', 'SET_SERVER_CONFIG', 'GET_SERVER_STATUS'],
  // The addresses and tokens of the owner's other servers.
  workspaces: ['UPDATE_REMOTE'],
  remote: 'all',
  sources: ['BROWSER_SIGN_IN'],
  skills: ['OPEN_EDITOR', 'OPEN_FINDER'],
  browserPane: 'all',
  terminal: 'all',
  power: ['SET_KEEP_AWAKE'],
  window: WINDOW_ACTS,
  menu: 'all',
  update: 'all',
  notification: 'all',
  badge: 'all',
};

const channels = chosenChannels(FOR_OWN_WINDOWS);

export const isForOwnWindows = (channel: string): boolean => channels.has(channel);
