import type { RequestContext, RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { ptyManager } from '../services/terminals.ts';

const C = RPC_CHANNELS.terminal;

export const GUI_HANDLED_CHANNELS: readonly string[] = [C.CREATE, C.WRITE, C.RESIZE, C.KILL];

/** A window of another machine may use this server, but never its shells. */
function terminalsFor({ webContentsId }: RequestContext) {
  if (typeof webContentsId !== 'number') throw new Error('Terminals are open only to the windows of this machine');
  return ptyManager;
}

export function registerTerminalHandlers(server: RpcServer): void {
  ptyManager.setEventSink((channel, target, ...args) => server.push(channel, target, ...args));
  server.handle(C.CREATE, (context, id, options) => terminalsFor(context).create(id, context.clientId, options ?? {}));
  server.handle(C.WRITE, (context, id, data) => terminalsFor(context).write(id, data));
  server.handle(C.RESIZE, (context, id, cols, rows) => terminalsFor(context).resize(id, cols, rows));
  server.handle(C.KILL, (context, id) => terminalsFor(context).kill(id));
}
