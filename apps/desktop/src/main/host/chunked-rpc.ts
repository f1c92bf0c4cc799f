import { createHash } from 'node:crypto';
import { bytesToBase64 } from '@velto/server-core/transport/base64';
import { serializeInPieces } from '@velto/server-core/transport/codec';
import type { RpcClient } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { messageOf } from '@velto/shared/utils/message-of';
import { createPauses } from '@velto/shared/utils/pauses';

/** Raw bytes of one chunk; well below what proxies between client and server allow for a message. */
export const CHUNK_SIZE = 2 * 1024 * 1024;
/** From this size on a payload goes in chunks. */
export const CHUNKED_TRANSFER_THRESHOLD = 5 * 1024 * 1024;
export const MAX_CHUNK_RETRIES = 3;
export const CHUNK_RETRY_DELAY = 1000;

/** A payload serialised once, to be measured and then sent. */
export interface PreparedChunkedPayload {
  bytes: Uint8Array<ArrayBuffer>;
  /** SHA-256 of the bytes. */
  checksum: string;
  chunkCount: number;
}

type Caller = Pick<RpcClient, 'invoke'>;

export function getChunkCount(totalBytes: number): number {
  return Math.ceil(totalBytes / CHUNK_SIZE);
}

/**
 * Takes plain JSON values only: byte arrays would not come back as such. Written and summed in short stretches: a chat
 * with many pictures takes seconds, in which no window would be answered.
 */
export async function prepareChunkedPayload(value: unknown): Promise<PreparedChunkedPayload> {
  const text = serializeInPieces(value);
  const pause = createPauses();
  const hash = createHash('sha256');
  const pieces: Uint8Array[] = [];
  for (const piece of typeof text === 'string' ? [text] : text) {
    const encoded = Buffer.from(piece);
    hash.update(encoded);
    pieces.push(encoded);
    await pause();
  }
  const bytes = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let offset = 0;
  for (const piece of pieces) {
    bytes.set(piece, offset);
    offset += piece.length;
    await pause();
  }
  return { bytes, checksum: hash.digest('hex'), chunkCount: getChunkCount(bytes.length) };
}

/**
 * Calls `channel` with one of its arguments sent in chunks, over a connected client. The answer is the handler's, as if
 * the channel had been called directly.
 */
export async function invokeChunked(
  client: Caller,
  channel: string,
  args: readonly unknown[],
  largeArgIndex: number,
  onProgress?: (sent: number, total: number) => void,
  prepared?: PreparedChunkedPayload,
): Promise<unknown> {
  const payload = prepared ?? (await prepareChunkedPayload(args[largeArgIndex]));
  const { bytes, checksum, chunkCount } = payload;
  const size = `${chunkCount} chunks, ${(bytes.length / 1_048_576).toFixed(1)}MB`;
  log(`Starting transfer: ${size}, sha256: ${checksum.slice(0, 12)}..., channel: ${channel}`);
  const { transferId } = (await client.invoke(RPC_CHANNELS.transfer.START, {
    totalBytes: bytes.length,
    chunkCount,
    channel,
    args: args.with(largeArgIndex, null),
    largeArgIndex,
    checksum,
  })) as { transferId: string };
  log(`Transfer started: ${transferId}`);
  try {
    for (let index = 0; index < chunkCount; index++) {
      await sendChunk(client, transferId, payload, index);
      onProgress?.(index + 1, chunkCount);
      if ((index + 1) % 10 === 0 || index + 1 === chunkCount) log(`Sent chunk ${index + 1}/${chunkCount}`);
    }
    log('All chunks sent, committing...');
    const result = await client.invoke(RPC_CHANNELS.transfer.COMMIT, { transferId });
    log('Transfer committed successfully');
    return result;
  } catch (error) {
    await client.invoke(RPC_CHANNELS.transfer.ABORT, { transferId }).catch(() => {});
    throw error;
  }
}

async function sendChunk(
  client: Caller,
  transferId: string,
  { bytes, chunkCount }: PreparedChunkedPayload,
  index: number,
): Promise<void> {
  const data = bytesToBase64(bytes.subarray(index * CHUNK_SIZE, (index + 1) * CHUNK_SIZE));
  for (let attempt = 1; ; attempt++) {
    try {
      await client.invoke(RPC_CHANNELS.transfer.CHUNK, { transferId, index, data });
      return;
    } catch (error) {
      const failure = `Chunk ${index + 1}/${chunkCount} failed`;
      const message = messageOf(error);
      if (attempt === MAX_CHUNK_RETRIES) {
        throw new Error(`${failure} after ${MAX_CHUNK_RETRIES} attempts: ${message}`, { cause: error });
      }
      const retry = `Retrying in ${CHUNK_RETRY_DELAY}ms...`;
      console.warn(`[ChunkedRPC] ${failure} (attempt ${attempt}/${MAX_CHUNK_RETRIES}): ${message}. ${retry}`);
      await new Promise((resolve) => setTimeout(resolve, CHUNK_RETRY_DELAY));
    }
  }
}

function log(message: string): void {
  console.log(`[ChunkedRPC] ${message}`);
}
