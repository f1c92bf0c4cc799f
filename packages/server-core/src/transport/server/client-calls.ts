/*
 * Sends requests to clients and matches their answers by id. A call waits in a map under a fresh
 * id until an answer, its time limit, a failed send or a rejection in bulk ends it. Each of these
 * goes through the same removal, which also stops the timer, so the first one settles the call and
 * later ones find nothing.
 */
import { CLIENT_INVOKE_TIMEOUT_MS, PIECE_CHANNEL, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { CodedError } from '@velto/shared/protocol/errors';
import { BULKY_LIMIT_MS, DIALOG_LIMIT_MS } from '@velto/shared/protocol/limits';
import { CLIENT_BROWSER_INVOKE, CLIENT_CONFIRM_DIALOG, CLIENT_OPEN_FILE_DIALOG } from '../capabilities.ts';
import type { ClientConnection } from './client-connection.ts';
import { sendEnvelope } from './sending.ts';
import { fromWireError } from '../wire-error.ts';

const LONGER_LIMITS: ReadonlyMap<string, number> = new Map([
  [CLIENT_CONFIRM_DIALOG, DIALOG_LIMIT_MS],
  [CLIENT_OPEN_FILE_DIALOG, DIALOG_LIMIT_MS],
  // Longer than the longest wait of a browser window, whose own error says more.
  [CLIENT_BROWSER_INVOKE, 150_000],
  [PIECE_CHANNEL, BULKY_LIMIT_MS],
]);

/**
 * One waiting call: the two functions settle the promise that the caller holds, and the client's
 * id tells who may answer.
 */
interface PendingCall {
  clientId: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

/** The server's calls on its clients that wait for an answer. A call never outlives the connection it was sent on. */
export class ClientCalls {
  readonly #pending = new Map<string, PendingCall>();
  readonly #serverId: string;

  constructor(serverId: string) {
    this.#serverId = serverId;
  }

  call(client: ClientConnection, channel: string, args: unknown[]): Promise<unknown> {
    const id = crypto.randomUUID();
    const limit = LONGER_LIMITS.get(channel) ?? CLIENT_INVOKE_TIMEOUT_MS;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const text = `Client request timeout: ${channel} (${limit}ms)`;
        this.#take(id)?.reject(new CodedError('CLIENT_REQUEST_TIMEOUT', text));
      }, limit);
      // Must come before sending: if that throws, the catch below finds the call here, rejects it
      // at once and stops its timer.
      this.#pending.set(id, { clientId: client.id, resolve, reject, timer });
      try {
        sendEnvelope(client.ws, { id, type: 'request', channel, args, serverId: this.#serverId });
      } catch (error) {
        this.#take(id)?.reject(error as Error);
      }
    });
  }

  /** Answers from any client but the called one are ignored. */
  settle(client: ClientConnection, answer: MessageEnvelope): void {
    // An unknown id gives undefined, which equals no client's id, so answers that come after the
    // time limit are dropped here too.
    if (this.#pending.get(answer.id)?.clientId !== client.id) return;
    const call = this.#take(answer.id);
    if (answer.error) call?.reject(fromWireError(answer.error));
    else call?.resolve(answer.result);
  }

  /**
   * Calls to other clients go on waiting.
   */
  rejectFor(clientId: string): void {
    this.#rejectWhere((call) => call.clientId === clientId, `Client disconnected: ${clientId}`);
  }

  rejectAll(message: string): void {
    this.#rejectWhere(() => true, message);
  }

  #rejectWhere(matches: (call: PendingCall) => boolean, message: string): void {
    // Removing the current entry does not disturb the iteration, since a Map allows deletion while
    // it is walked.
    for (const [id, call] of this.#pending) {
      if (matches(call)) this.#take(id)?.reject(new CodedError('CLIENT_DISCONNECTED', message));
    }
  }

  /**
   * Whoever gets the call from here is the only one to settle it. For an unknown id nothing
   * happens, as clearTimeout accepts undefined.
   */
  #take(id: string): PendingCall | undefined {
    const call = this.#pending.get(id);
    clearTimeout(call?.timer);
    this.#pending.delete(id);
    return call;
  }
}
