/*
 * Builds the server's record of a client from its handshake, compares it with later handshakes and
 * decides whether a push reaches it. Workspace and window id pass through the same helpers when
 * stored and when compared, so a value of the wrong type counts as absent both times.
 */
import type { MessageEnvelope } from '@velto/shared/protocol/envelope';
import type { WebSocket } from 'ws';
import type { FileLane } from '../file-lane.ts';
import { EventLog } from './event-log.ts';
import { HeldEvents } from './held-events.ts';
import type { PushTarget } from '../types.ts';

/** A client as the server knows it: kept under its id across resumptions, each of which brings a new socket. */
export interface ClientConnection {
  readonly id: string;
  ws: WebSocket;
  /** Of the present socket, where both ends can send in pieces. */
  fileLane?: FileLane;
  /**
   * May change while the client lives, unlike the window id. Pushes to a workspace and the
   * comparison of identities go by the present value.
   */
  workspaceId: string | undefined;
  readonly webContentsId: number | undefined;
  readonly capabilities: ReadonlySet<string>;
  readonly events: EventLog;
  readonly heldEvents: HeldEvents;
}

export interface ConnectedClientInfo {
  clientId: string;
  webContentsId?: number;
  workspaceId?: string;
  capabilities: string[];
}

export function newClient(ws: WebSocket, handshake: MessageEnvelope): ClientConnection {
  const { workspaceId, webContentsId, clientCapabilities } = handshake;
  return {
    id: crypto.randomUUID(),
    ws,
    workspaceId: textOrNone(workspaceId),
    webContentsId: integerOrNone(webContentsId),
    capabilities: new Set(Array.isArray(clientCapabilities) ? clientCapabilities : []),
    events: new EventLog(),
    heldEvents: new HeldEvents(),
  };
}

/** Whether the handshake comes from the window, in the workspace, that the client was. */
export function isSameIdentity(client: ClientConnection, handshake: MessageEnvelope): boolean {
  // Absent values match each other: a client without a window id is matched by a handshake that
  // names none, or names one that is no integer.
  return (
    client.workspaceId === textOrNone(handshake.workspaceId) &&
    client.webContentsId === integerOrNone(handshake.webContentsId)
  );
}

export function clientInfo(client: ClientConnection): ConnectedClientInfo {
  // The capabilities are copied into a list, since a Set would become an empty record in JSON.
  return {
    clientId: client.id,
    webContentsId: client.webContentsId,
    workspaceId: client.workspaceId,
    capabilities: [...client.capabilities],
  };
}

export function isReached(client: ClientConnection, target: PushTarget): boolean {
  switch (target.to) {
    case 'all':
      // Without an exclusion this is true for everyone, as no id equals undefined.
      return client.id !== target.exclude;
    case 'workspace':
      return client.workspaceId === target.workspaceId && client.id !== target.exclude;
    case 'client':
      return client.id === target.clientId;
    default:
      // A target of an unknown kind reaches nobody.
      return false;
  }
}

function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function integerOrNone(value: unknown): number | undefined {
  // Zero is kept, while 1.5, NaN and the text "3" all give undefined.
  return Number.isInteger(value) ? (value as number) : undefined;
}
