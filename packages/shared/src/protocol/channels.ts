import { ACCOUNT_CHANNELS } from './channels/accounts.ts';
import { APPLICATION_CHANNELS } from './channels/application.ts';
import { AUTOMATION_CHANNELS } from './channels/automation.ts';
import { CANVAS_CHANNELS } from './channels/canvas.ts';
import { FILE_CHANNELS } from './channels/files.ts';
import { MESSAGING_CHANNELS } from './channels/messaging.ts';
import { ORGANISING_CHANNELS } from './channels/organising.ts';
import { SESSION_CHANNELS } from './channels/sessions.ts';
import { SETTINGS_CHANNELS } from './channels/settings.ts';
import { TOOL_CHANNELS } from './channels/tools.ts';
import { WORKSPACE_CHANNELS } from './channels/workspaces.ts';

/**
 * Every operation that crosses the RPC, by feature. Servers register handlers and push under these strings,
 * clients call and listen by them. They are a wire format: a string that was released never changes.
 * In each group the requests come first, then (after "pushed") what the server sends on its own.
 */
export const RPC_CHANNELS = {
  ...SESSION_CHANNELS,
  ...FILE_CHANNELS,
  ...WORKSPACE_CHANNELS,
  ...SETTINGS_CHANNELS,
  ...ACCOUNT_CHANNELS,
  ...TOOL_CHANNELS,
  ...ORGANISING_CHANNELS,
  ...AUTOMATION_CHANNELS,
  ...CANVAS_CHANNELS,
  ...MESSAGING_CHANNELS,
  ...APPLICATION_CHANNELS,
} as const;

type Table = typeof RPC_CHANNELS;

/** Any channel string of the table. */
export type RpcChannel = { [G in keyof Table]: Table[G][keyof Table[G]] }[keyof Table];

/** Told by a client to its own listeners after it reconnected; never sent over the wire. */
export const RECONNECTED_CHANNEL = '__transport:reconnected';

/** The channels of a group, without those that its server serves elsewhere or sends on its own. */
export const channelsOf = (group: Record<string, RpcChannel>, ...others: RpcChannel[]): RpcChannel[] =>
  Object.values(group).filter((channel) => !others.includes(channel));
