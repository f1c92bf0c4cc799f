import type { IncomingMessage } from 'node:http';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { attempt } from '@velto/core/attempt';
import { CLOSE_CODES, HANDSHAKE_TIMEOUT_MS, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { WebSocket } from 'ws';
import { checkCredentials, checkOrigin, checkVersion, type AdmissionOptions, type Refusal } from './admission.ts';
import { deserializeEnvelope } from '../codec.ts';
import type { GuessBrake } from './guess-brake.ts';
import { sendEnvelope } from './sending.ts';

/** Whoever has not introduced himself gets no room for a large message. Compressed, it may grow a thousandfold. */
const HANDSHAKE_MAX_BYTES = 8 * 1024;

/** A longer message is decoded step by step, and other clients are served in between. */
const LONG_BYTES = 2 ** 20;

interface GateHooks {
  /** The handshake passed every check. */
  join(ws: WebSocket, handshake: MessageEnvelope): void;
  /** A message of a connection that joined. */
  receive(ws: WebSocket, envelope: MessageEnvelope): void;
}

/** Lets a connection speak only after a handshake that passes, and closes it at the first message that is none. */
export function guardConnection(
  ws: WebSocket,
  request: IncomingMessage,
  options: AdmissionOptions,
  brake: GuessBrake,
  { join, receive }: GateHooks,
): void {
  let stage: 'waiting' | 'checking' | 'joined' = 'waiting';
  const timer = setTimeout(() => closeSocket(ws, CLOSE_CODES.handshakeTimeout), HANDSHAKE_TIMEOUT_MS);
  ws.on('close', () => clearTimeout(timer));
  const { socket } = request;
  const bytesOfUpgrade = socket.bytesRead;
  const isTooLarge = (bytes: number) => {
    if (stage === 'joined' || bytes <= HANDSHAKE_MAX_BYTES) return false;
    ws.close(1009, 'Message too big');
    ws.terminate();
    return true;
  };
  const limitSize = () => isTooLarge(socket.bytesRead - bytesOfUpgrade);
  socket.on('data', limitSize);

  const check = async (handshake: MessageEnvelope) => {
    const refusal =
      checkVersion(handshake.protocolVersion) ??
      checkOrigin(request.headers.origin, options) ??
      (await checkCredentials(handshake, ownCookie(request), options).catch(refuseAfterFailure));
    const pause = refusal?.code === 'AUTH_FAILED' ? brake.fail(socket.remoteAddress) : 0;
    if (pause > 0) await wait(pause, undefined, { ref: false });
    // The other side may have left during the check; joining it then would leave a client without a connection.
    if (ws.readyState !== WebSocket.OPEN) return;
    if (refusal) {
      refuse(ws, handshake.id, refusal);
      return;
    }
    stage = 'joined';
    socket.off('data', limitSize);
    join(ws, handshake);
  };

  const take = (envelope: MessageEnvelope | undefined) => {
    if (ws.readyState !== WebSocket.OPEN) return;
    if (!envelope) {
      closeSocket(ws, CLOSE_CODES.invalidJson);
    } else if (stage === 'joined') {
      receive(ws, envelope);
    } else if (stage === 'checking' || envelope.type !== 'handshake') {
      closeSocket(ws, CLOSE_CODES.expectedHandshake);
    } else {
      stage = 'checking';
      clearTimeout(timer);
      void check(envelope);
    }
  };

  const decodeAndTake = createDecoder(take);
  ws.on('message', (data: Buffer) => isTooLarge(data.length) || decodeAndTake(data));
}

function createDecoder(take: (envelope: MessageEnvelope | undefined) => void): (data: Buffer) => void {
  /** Settles when a long message is taken; those behind it wait. */
  let taking: Promise<void> | undefined;
  const takeInSteps = async (previous: Promise<void> | undefined, data: Buffer) => {
    await previous;
    const pause = () => (data.length > LONG_BYTES ? nextTurn() : undefined);
    await pause();
    const text = data.toString();
    await pause();
    const envelope = decode(text);
    await pause();
    take(envelope);
  };
  return (data) => {
    if (!taking && data.length <= LONG_BYTES) return take(decode(data.toString()));
    const turn = takeInSteps(taking, data).finally(() => {
      if (taking === turn) taking = undefined;
    });
    taking = turn;
  };
}

export function closeSocket(ws: WebSocket, { code, reason }: { code: number; reason: string }): void {
  ws.close(code, reason);
}

function refuse(ws: WebSocket, id: string, { code, message, close }: Refusal): void {
  sendEnvelope(ws, { id, type: 'error', error: { code, message } });
  closeSocket(ws, close);
}

function refuseAfterFailure(): Refusal {
  return { code: 'AUTH_FAILED', message: 'Credentials cannot be checked', close: CLOSE_CODES.authFailed };
}

function decode(text: string): MessageEnvelope | undefined {
  return attempt(() => deserializeEnvelope(text));
}

/**
 * Browsers send our cookie along with the connections of any page, so a foreign page's connection counts as without.
 */
function ownCookie({ headers }: IncomingMessage): string | undefined {
  const { cookie, origin, host } = headers;
  if (origin !== undefined && URL.parse(origin)?.host !== host) return undefined;
  return cookie || undefined;
}
