import { HANDLER_TIMEOUT_MS, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { CodedError } from '@velto/shared/protocol/errors';
import { channelLimit } from '@velto/shared/protocol/limits';
import { isForOwnWindows } from '@velto/shared/protocol/own-windows';
import { untilWritten } from '@velto/shared/utils/disk/awaited-writes';
import type { HandlerFn, RequestContext } from '../types.ts';
import { toWireError } from '../wire-error.ts';

/** The handlers of a server, one for each channel, and the answering of requests with them. */
export class RequestDispatcher {
  readonly #handlers = new Map<string, HandlerFn>();

  /** What this client may use, in the order of registration. */
  channelsFor(client: Pick<RequestContext, 'webContentsId'>): string[] {
    return [...this.#handlers.keys()].filter((channel) => mayUse(channel, client));
  }

  register(channel: string, handler: HandlerFn): void {
    if (this.#handlers.has(channel)) throw new Error(`Handler already registered for channel: ${channel}`);
    this.#handlers.set(channel, handler);
  }

  /** Always completes with the response, never fails. */
  async answer(context: RequestContext, request: MessageEnvelope): Promise<MessageEnvelope> {
    const { id, channel } = request;
    const respond = (outcome: Pick<MessageEnvelope, 'result' | 'error'>): MessageEnvelope => ({
      id,
      type: 'response',
      ...(channel ? { channel } : {}),
      ...outcome,
    });
    try {
      return respond({ result: await this.#run(context, request) });
    } catch (error) {
      return respond({ error: toWireError(error) });
    }
  }

  #run(context: RequestContext, { channel, args }: MessageEnvelope): unknown {
    if (!channel) throw new CodedError('CHANNEL_NOT_FOUND', 'Missing channel');
    const handler = this.#handlers.get(channel);
    if (!handler) throw new CodedError('CHANNEL_NOT_FOUND', `No handler for: ${channel}`);
    if (!mayUse(channel, context))
      throw new CodedError('CHANNEL_NOT_FOUND', `Only for the server's own windows: ${channel}`);
    // Whoever is told that something was saved finds it there after a power cut, too.
    const result = untilWritten(() => handler(context, ...(Array.isArray(args) ? args : [])));
    return result instanceof Promise ? withLimit(result, channel) : result;
  }
}

const mayUse = (channel: string, { webContentsId }: Pick<RequestContext, 'webContentsId'>): boolean =>
  webContentsId !== undefined || !isForOwnWindows(channel);

/** The handler itself runs on after its limit; what it then produces is dropped. */
function withLimit(result: PromiseLike<unknown>, channel: string): PromiseLike<unknown> {
  const limit = channelLimit(channel, HANDLER_TIMEOUT_MS);
  if (limit === null) return result;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`Handler timeout: ${channel} (${limit}ms)`)), limit);
    result.then(
      (value) => {
        clearTimeout(timer);
        resolve(value);
      },
      (error: unknown) => {
        clearTimeout(timer);
        reject(error);
      },
    );
  });
}
