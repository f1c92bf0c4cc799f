import { SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport, TransportSendOptions } from '@modelcontextprotocol/sdk/shared/transport.js';
import { isInitializeRequest, type JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { messageOf } from '../utils/message-of.ts';
import { withinLimit } from '../utils/within-limit.ts';
import { createEventStreamTransport, createHttpTransport } from './http-transports.ts';

/** A server of today may open the stream as well, and say nothing on it for ever. */
const STREAM_START_LIMIT_MS = 10_000;

/** The HTTP status with which a server has refused a request. The library mostly keeps it out of its text. */
export function refusedStatusOf(error: unknown): number | undefined {
  const isCoded = error instanceof StreamableHTTPError || error instanceof SseError;
  const status = isCoded ? error.code : Number(/^Error POSTing to endpoint \(HTTP (\d+)\)/.exec(messageOf(error))?.[1]);
  return status && status >= 100 ? status : undefined;
}

/**
 * Reaches a remote server in today's way, and where it refuses that, in the older one. It doesn't ask which of them the
 * source's settings name: people copy an address without knowing what answers there.
 */
export class RemoteServerTransport implements Transport {
  onmessage: Transport['onmessage'];
  onerror: Transport['onerror'];
  onclose: Transport['onclose'];
  readonly #server: [url: string, headers?: Record<string, string>];
  #line: Transport;

  constructor(...server: [url: string, headers?: Record<string, string>]) {
    this.#server = server;
    this.#line = this.#listenTo(createHttpTransport(...server));
  }

  #listenTo(line: Transport): Transport {
    const { onerror } = line;
    line.onmessage = (message, extra) => this.onmessage?.(message, extra);
    line.onclose = () => this.onclose?.();
    line.onerror = (error) => {
      onerror?.(error);
      this.onerror?.(error);
    };
    return line;
  }

  setProtocolVersion(version: string): void {
    this.#line.setProtocolVersion?.(version);
  }

  start(): Promise<void> {
    return this.#line.start();
  }

  close(): Promise<void> {
    return this.#line.close();
  }

  async send(message: JSONRPCMessage, options?: TransportSendOptions): Promise<void> {
    try {
      await this.#line.send(message, options);
    } catch (error) {
      const isRefused = error instanceof StreamableHTTPError && error.code !== 401;
      if (!isRefused || !isInitializeRequest(message)) throw error;
      await this.#openEventStream(error);
      await this.#line.send(message);
    }
  }

  async #openEventStream(refusal: StreamableHTTPError): Promise<void> {
    const stream = createEventStreamTransport(...this.#server);
    try {
      await withinLimit(STREAM_START_LIMIT_MS, 'No stream of events', stream.start());
    } catch (error) {
      await stream.close();
      throw refusedStatusOf(error) === 401 ? error : refusal;
    }
    this.#line = this.#listenTo(stream);
  }
}
