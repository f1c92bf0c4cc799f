/*
 * Keeps a Socket Mode connection to Slack open, handing its events to `onEnvelope` and its state
 * to `onStatus`. Each attempt builds a new client; a lost connection or a failed retry schedules
 * the next one, until `close` is called or Slack refuses for good. The very first `open` is
 * different: its failure goes to the caller and is not retried here.
 */
import { SocketModeClient } from '@slack/socket-mode';
import { WebAPIPlatformError } from '@slack/web-api';
import { ProxyAgent } from 'undici';
import { engineError, type EngineText, reasonOf } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import type { AdapterStatus, ProxyFor } from '../contract.ts';
import { CONNECT_TIMEOUT_MS } from '../socket/socket-adapter.ts';
import { clientOptions, noLibraryLog } from './client-options.ts';
import { slackApiUrl } from './credentials.ts';

const FIRST_RETRY_MS = 250;
const LONGEST_RETRY_MS = 30_000;
const LASTING_REFUSAL = /auth|token|account_inactive|user_removed|team_disabled/;

export interface Envelope {
  type: string;
  body: unknown;
  ack(): Promise<void>;
}

/** The token is no good any more, and trying again would not help. */
export const isLastingRefusal = (error: unknown): boolean =>
  error instanceof WebAPIPlatformError && LASTING_REFUSAL.test(error.data.error);

interface SlackSocketOptions {
  appToken: string;
  endpoints?: MessagingEndpoints;
  proxyFor?: ProxyFor;
  onEnvelope(envelope: Envelope): void;
  onStatus(status: AdapterStatus): void;
}

/**
 * Socket Mode, kept open. The library's own reconnecting is off: when the network is away or the token revoked, it
 * gives up with a rejection that nobody can catch.
 */
export class SlackSocket {
  readonly #options: SlackSocketOptions;
  #client?: SocketModeClient;
  #retry?: NodeJS.Timeout;
  #delay = FIRST_RETRY_MS;
  #isClosed = false;

  constructor(options: SlackSocketOptions) {
    this.#options = options;
  }

  async open(): Promise<void> {
    if (this.#isClosed) return;
    const { appToken, endpoints, proxyFor, onEnvelope, onStatus } = this.#options;
    const proxy = proxyFor?.(slackApiUrl(endpoints));
    const client = new SocketModeClient({
      appToken,
      logger: noLibraryLog,
      autoReconnectEnabled: false,
      dispatcher: proxy ? new ProxyAgent(proxy) : undefined,
      clientOptions: clientOptions(endpoints),
    });
    this.#client = client;
    client.on('slack_event', onEnvelope);
    client.once('connected', () => {
      this.#delay = FIRST_RETRY_MS;
      // Listens only after a connection was made. An attempt that fails earlier rejects from
      // `start`, and would otherwise be scheduled twice.
      client.once('disconnected', () => this.#reopenLater());
      onStatus({ state: 'connected' });
    });

    // Disconnecting ends an attempt that has not settled after 15 seconds.
    const patience = setTimeout(() => void client.disconnect(), CONNECT_TIMEOUT_MS);
    try {
      await client.start();
    } catch (error) {
      // A socket that closes before its greeting rejects with nothing.
      throw error ?? engineError('engine.messaging.slackClosed');
    } finally {
      clearTimeout(patience);
    }
  }

  async close(): Promise<void> {
    // Set before disconnecting, since the "disconnected" event would otherwise schedule a new
    // attempt.
    this.#isClosed = true;
    clearTimeout(this.#retry);
    await this.#client?.disconnect();
  }

  #reopenLater(error?: EngineText): void {
    if (this.#isClosed) return;
    this.#options.onStatus({ state: 'connecting', error });
    this.#retry = setTimeout(() => this.open().catch((failure) => this.#afterFailure(failure)), this.#delay);
    // Waits run 250, 500, 1000 ms and so on; the eighth would be 32,000 and is held at 30,000. A
    // connection sets them back to 250.
    this.#delay = Math.min(this.#delay * 2, LONGEST_RETRY_MS);
  }

  #afterFailure(failure: unknown): void {
    if (isLastingRefusal(failure)) this.#options.onStatus({ state: 'error', error: reasonOf(failure) });
    else this.#reopenLater(reasonOf(failure));
  }
}
