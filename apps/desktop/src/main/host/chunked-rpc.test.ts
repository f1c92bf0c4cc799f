/*
 * Checks chunked calls from both ends. The first group talks to a real server on the loopback
 * address through two clients, partly with `invokeChunked` and partly with the single START,
 * CHUNK, COMMIT and ABORT requests, so that wrong orders and wrong senders can be tried. The last
 * group replaces the client with a fake that loses chunks, and moves a fake clock through the
 * retries. Server, clients and handler are shared by the first group; the handler is reset before
 * each test.
 */
import { createHash } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { registerTransferHandlers, setTransferableHandler } from '@velto/server-core/transport/transfer';
import type { RpcClient } from '@velto/server-core/transport/types';
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { CodedError } from '@velto/shared/protocol/errors';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  CHUNK_RETRY_DELAY,
  CHUNK_SIZE,
  invokeChunked,
  prepareChunkedPayload,
  type PreparedChunkedPayload,
} from './chunked-rpc.ts';

const { START, CHUNK, COMMIT, ABORT } = RPC_CHANNELS.transfer;
const TARGET = 'test:import';

describe('chunked transfer', () => {
  let server: WsRpcServer;
  // Only this client has a workspace, which the handler is expected to see; the other one serves
  // as a stranger to its transfers.
  let owner: WsRpcClient;
  let other: WsRpcClient;
  const handler = vi.fn();

  beforeAll(async () => {
    server = new WsRpcServer({ requireAuth: false });
    registerTransferHandlers(server);
    setTransferableHandler(TARGET, handler);
    await server.listen();
    owner = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { workspaceId: 'w' });
    other = new WsRpcClient(`ws://127.0.0.1:${server.port}`);
  });
  afterAll(async () => {
    owner.destroy();
    other.destroy();
    await server.close();
  });
  beforeEach(() => {
    handler.mockReset();
    vi.spyOn(console, 'log').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
  });
  // However a transfer ends, it must leave no file behind. A test that neither commits nor fails
  // its transfer therefore has to abort it, or it fails here.
  afterEach(() => {
    expect(readdirSync(tmpdir()).filter((name) => name.startsWith('velto-transfer-'))).toEqual([]);
  });

  // Starts a transfer by hand, with a request that is valid unless `change` spoils it, and returns
  // the whole payload as the data of one chunk: '[1]' gives 3 bytes and 'WzFd'. The null in `args`
  // holds the place of the large argument.
  const begin = async (payload: string, change: object = {}) => {
    const bytes = Buffer.from(payload);
    const request = { totalBytes: bytes.length, chunkCount: 1, channel: TARGET, args: [null], largeArgIndex: 0 };
    const { transferId } = (await owner.invoke(START, { ...request, ...change })) as { transferId: string };
    return { transferId, data: bytes.toString('base64') };
  };

  it('makes the call with its large argument in place and answers with its result', async () => {
    // 'ü' takes two bytes in UTF-8, so the text alone fills two chunks of 2 MiB, and the rest of
    // the JSON spills into a third.
    const bundle = { text: 'ü'.repeat(CHUNK_SIZE), list: [1, null, { deep: true }] };
    // Answers with the size instead of the bundle, and with the arguments on both sides of it,
    // which shows that they kept their places.
    handler.mockImplementation(({ workspaceId }, id, given, mode) => ({
      workspaceId,
      id,
      mode,
      size: given.text.length,
    }));
    const progress = vi.fn();
    const prepared = await prepareChunkedPayload(bundle);
    const result = await invokeChunked(owner, TARGET, ['ws', bundle, 'fork'], 1, progress, prepared);
    expect(result).toEqual({ workspaceId: 'w', id: 'ws', mode: 'fork', size: CHUNK_SIZE });
    expect(handler.mock.calls[0]?.[2]).toEqual(bundle);
    expect(progress.mock.calls).toEqual([
      [1, 3],
      [2, 3],
      [3, 3],
    ]);
  });

  // Each case spoils one field of a valid request. The refusal comes at START, so there is no
  // transfer to abort afterwards.
  it.each([
    [{ chunkCount: 0 }, 'Invalid chunkCount'],
    [{ chunkCount: 1.5 }, 'Invalid chunkCount'],
    [{ totalBytes: -1 }, 'Invalid totalBytes'],
    [{ channel: '' }, 'Missing target channel'],
    [{ args: 'x' }, 'Missing deferred args'],
    [{ channel: 'sessions:get' }, 'Channel sessions:get does not support chunked transfer'],
    [{ largeArgIndex: 1 }, 'Invalid largeArgIndex'],
  ])('refuses to start with %j', async (change, message) => {
    await expect(begin('1', change)).rejects.toThrow(message);
  });

  // These pass START and CHUNK and fail only at COMMIT. The first announces 9 bytes for the 3 of
  // '[1]'; the last gives no checksum, so that it gets as far as the parser.
  it.each([
    ['another length', '[1]', { totalBytes: 9 }, 'Payload size mismatch: expected 9 bytes, got 3'],
    ['another checksum', '[1]', { checksum: 'f'.repeat(64) }, /^Checksum mismatch: expected ffffffffffff\.\.\., got /],
    ['no JSON', '[1', {}, 'Failed to parse reassembled payload (0.0MB, 1 chunks)'],
  ])('refuses a payload with %s and forgets it', async (_name, payload, change, message) => {
    const { transferId, data } = await begin(payload, change);
    await owner.invoke(CHUNK, { transferId, index: 0, data });
    await expect(owner.invoke(COMMIT, { transferId })).rejects.toThrow(message);
    // The second COMMIT finds no transfer, which shows that the failed one was dropped and cannot
    // be repeated.
    await expect(owner.invoke(COMMIT, { transferId })).rejects.toThrow(`Unknown transfer: ${transferId}`);
    expect(handler).not.toHaveBeenCalled();
  });

  it('names the chunks that are missing and keeps the transfer', async () => {
    // Of 14 chunks only 0 and 2 arrive, so 12 are missing. The message lists the first ten, 1 and
    // 3 to 11, and leaves 12 and 13 to the dots.
    const { transferId, data } = await begin('1', { chunkCount: 14 });
    await owner.invoke(CHUNK, { transferId, index: 0, data });
    await owner.invoke(CHUNK, { transferId, index: 2, data });
    const message = 'Missing 12 chunk(s): [1, 3, 4, 5, 6, 7, 8, 9, 10, 11...]';
    await expect(owner.invoke(COMMIT, { transferId })).rejects.toThrow(message);
    // True proves that the failed COMMIT had kept the transfer, false that the first ABORT removed
    // it.
    expect(await owner.invoke(ABORT, { transferId })).toEqual({ aborted: true });
    expect(await owner.invoke(ABORT, { transferId })).toEqual({ aborted: false });
  });

  it('obeys nobody but the client that started', async () => {
    const { transferId, data } = await begin('1');
    for (const [channel, request] of [
      [CHUNK, { index: 0, data }],
      [COMMIT, {}],
      [ABORT, {}],
    ] as const) {
      await expect(other.invoke(channel, { transferId, ...request })).rejects.toThrow('Transfer belongs to another');
    }
    // The stranger's ABORT came last and had no effect, or this would answer false.
    expect(await owner.invoke(ABORT, { transferId })).toEqual({ aborted: true });
  });

  it('runs the handler once, also when it is committed twice at the same time', async () => {
    const { transferId, data } = await begin('1');
    await owner.invoke(CHUNK, { transferId, index: 0, data });
    // Both requests are under way before either is answered. The outcomes are sorted because it
    // does not matter which one wins.
    const outcomes = await Promise.allSettled([
      owner.invoke(COMMIT, { transferId }),
      owner.invoke(COMMIT, { transferId }),
    ]);
    expect(outcomes.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
    expect(handler).toHaveBeenCalledOnce();
  });

  it('passes on the failure of the handler with its code', async () => {
    handler.mockRejectedValue(new CodedError('SESSION_ID_CONFLICT', 'Taken'));
    // No prepared payload is given, so `invokeChunked` serialises the argument itself. Its ABORT
    // after the failed COMMIT must not hide the handler's error.
    const call = invokeChunked(owner, TARGET, [[1]], 0);
    await expect(call).rejects.toMatchObject({ code: 'SESSION_ID_CONFLICT', message: 'Taken' });
  });
});

it('writes a payload in short stretches, however long its texts are', async () => {
  // The spy lets `JSON.stringify` work as usual and only records what it returns. The text has
  // 2,097,152 characters, yet no single result may reach a tenth of that; otherwise one long call
  // would block the process.
  const write = vi.spyOn(JSON, 'stringify');
  const { bytes, checksum } = await prepareChunkedPayload({ files: ['ü'.repeat(CHUNK_SIZE)] });
  expect(Math.max(...write.mock.results.map(({ value }) => (value as string).length))).toBeLessThan(CHUNK_SIZE / 10);
  // The checksum is built up piece by piece and has to equal that of the joined bytes.
  expect(checksum).toBe(createHash('sha256').update(bytes).digest('hex'));
});

describe('a line that drops chunks', () => {
  // Fails the first `failures` chunks and records every call. A call is recorded before it is
  // counted, so with 2 the first and second chunk requests throw and the third passes. Every
  // channel gets the same answer, of which only START's is used.
  const lossyClient = (failures: number) => {
    const calls: string[] = [];
    const client: Pick<RpcClient, 'invoke'> = {
      invoke: async (channel) => {
        calls.push(channel);
        if (channel === CHUNK && calls.filter((name) => name === CHUNK).length <= failures) throw new Error('cut');
        return { transferId: 't' };
      },
    };
    return { client, calls };
  };
  let prepared: PreparedChunkedPayload;
  beforeEach(async () => {
    // Prepared while the clock is still real, so that no pause inside can wait on a timer that
    // nobody advances. The value 1 is one byte, hence one chunk.
    prepared = await prepareChunkedPayload(1);
    vi.useFakeTimers();
    vi.spyOn(console, 'log').mockImplementation(() => {});
    vi.spyOn(console, 'warn').mockImplementation(() => {});
  });
  afterEach(() => vi.useRealTimers());

  it('is tried again', async () => {
    const { client, calls } = lossyClient(2);
    const call = invokeChunked(client, TARGET, [1], 0, undefined, prepared);
    // Two failures mean two waits, 2000 ms in all; the third second is spare.
    await vi.advanceTimersByTimeAsync(3 * CHUNK_RETRY_DELAY);
    await call;
    expect(calls).toEqual([START, CHUNK, CHUNK, CHUNK, COMMIT]);
  });

  it('ends the transfer when it fails three times', async () => {
    const { client, calls } = lossyClient(3);
    const sent = invokeChunked(client, TARGET, [1], 0, undefined, prepared);
    // The expectation is attached before the clock moves. The rejection happens while it advances,
    // and would count as unhandled if nobody listened yet.
    const call = expect(sent).rejects.toThrow('Chunk 1/1 failed after 3 attempts: cut');
    await vi.advanceTimersByTimeAsync(3 * CHUNK_RETRY_DELAY);
    await call;
    // No COMMIT follows a lost chunk; ABORT tells the server to drop what it holds.
    expect(calls).toEqual([START, CHUNK, CHUNK, CHUNK, ABORT]);
  });
});
