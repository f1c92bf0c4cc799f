import type { Said } from '@velto/core/said';

export const PROTOCOL_VERSION = '1.0';

export const HEARTBEAT_INTERVAL_MS = 30_000;
/** Heartbeat rounds a client may leave unanswered before it is dropped. */
export const HEARTBEAT_MAX_MISSED = 2;
export const REQUEST_TIMEOUT_MS = 30_000;
export const HANDLER_TIMEOUT_MS = 60_000;
export const HANDSHAKE_TIMEOUT_MS = 5_000;
export const CLIENT_INVOKE_TIMEOUT_MS = 30_000;
export const EVENT_BUFFER_MAX_SIZE = 500;
export const EVENT_BUFFER_TTL_MS = 30_000;
/** How long the server keeps a disconnected client for resumption. */
export const DISCONNECTED_CLIENT_TTL_MS = 60_000;
export const SEQUENCE_ACK_INTERVAL_MS = 5_000;

/** Pushed to every client by a server that stops. */
export const SHUTTING_DOWN_CHANNEL = 'server:shuttingDown';

/**
 * Takes a long message piece by piece, on whichever end offers it: a server among its channels, a client among its
 * capabilities. A call without a piece ends the message.
 */
export const PIECE_CHANNEL = 'transport:piece';

export const CLOSE_CODES = {
  handshakeTimeout: { code: 4001, reason: 'Handshake timeout' },
  invalidJson: { code: 4002, reason: 'Invalid JSON' },
  expectedHandshake: { code: 4003, reason: 'Expected handshake' },
  unsupportedVersion: { code: 4004, reason: 'Protocol version unsupported' },
  authFailed: { code: 4005, reason: 'Auth failed' },
  unknownClient: { code: 4006, reason: 'Unknown client' },
  atCapacity: { code: 4008, reason: 'Server at capacity' },
} as const;

export const MESSAGE_TYPES = [
  'handshake',
  'handshake_ack',
  'request',
  'response',
  'event',
  'error',
  'sequence_ack',
] as const;
type MessageType = (typeof MESSAGE_TYPES)[number];

export interface WireError {
  code: string | number;
  message: string;
  said?: Said;
  data?: unknown;
}

/**
 * One message. Only the fields that the shape check covers may be trusted after decoding;
 * everything else comes from the other side and is checked where it is used.
 */
export interface MessageEnvelope {
  id: string;
  type: MessageType;
  channel?: string;
  args?: unknown[];
  result?: unknown;
  error?: WireError;
  /** Counted per client from 1; on events only. */
  seq?: number;
  serverId?: string;

  protocolVersion?: string;
  workspaceId?: string;
  webContentsId?: number;
  token?: string;
  clientCapabilities?: string[];
  reconnectClientId?: string;
  lastSeq?: number;

  serverVersion?: string;
  clientId?: string;
  registeredChannels?: string[];
  reconnected?: boolean;
  stale?: boolean;
}
