/*
 * Connects the terminal channels to the shared `ptyManager`, which does the work and keeps the
 * terminals. Requests go in by terminal id; output and other events come back through the event
 * sink.
 */
import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { ptyManager } from '../services/terminals.ts';

const C = RPC_CHANNELS.terminal;

export const GUI_HANDLED_CHANNELS: readonly string[] = [C.CREATE, C.WRITE, C.RESIZE, C.IS_BUSY, C.KILL];

export function registerTerminalHandlers(server: RpcServer): void {
  // Set before any handler exists, so a terminal has somewhere to send its events from the moment
  // it is created. Registering again replaces the sink.
  ptyManager.setEventSink((channel, target, ...args) => server.push(channel, target, ...args));
  // The client that asks is passed along with the new terminal; later requests name the terminal
  // by id alone.
  server.handle(C.CREATE, ({ clientId }, id, options) => ptyManager.create(id, clientId, options ?? {}));
  server.handle(C.WRITE, (_context, id, data) => ptyManager.write(id, data));
  server.handle(C.RESIZE, (_context, id, cols, rows) => ptyManager.resize(id, cols, rows));
  server.handle(C.IS_BUSY, (_context, id) => ptyManager.isBusy(id));
  server.handle(C.KILL, (_context, id) => ptyManager.kill(id));
}
