/*
 * Takes one large argument of a call in base64 chunks and makes the call once the argument is
 * whole. A transfer begins with a checked announcement and a directory of its own, collects its
 * chunks there as files, and on commit is verified, parsed and put among the other arguments for
 * the channel's handler. A map by id holds the transfers still under way; commit, abort or the
 * idle timer takes them out. A channel's handler has to be set before a transfer for it can start.
 */
import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { TransferRequest } from '@velto/shared/protocol/contract/not-by-pages';
import { createLogger } from '@velto/shared/utils/debug';
import { base64ToBytes } from './base64.ts';
import { parseJsonAside } from './parse-aside.ts';
import type { HandlerFn, RequestContext, RpcServer } from './types.ts';

/** Long enough for a slow line to bring one chunk, with its repetitions. */
const IDLE_LIMIT_MS = 10 * 60_000;

const log = createLogger('Transfer:server');

interface TransferState extends TransferRequest {
  id: string;
  dir: string;
  ownerClientId: string;
  /**
   * A set, so that a chunk sent twice counts once and the size can be compared with `chunkCount`.
   */
  received: Set<number>;
  timer?: NodeJS.Timeout;
}

const activeTransfers = new Map<string, TransferState>();
const transferableHandlers = new Map<string, HandlerFn>();

/** What was on its way can be a whole conversation, and nobody would come back for it. */
process.once('exit', () => {
  // Nothing asynchronous finishes once the process exits, so this can't go through `removeFiles`.
  for (const { dir } of activeTransfers.values()) rmSync(dir, { recursive: true, force: true });
});

/** Lets one argument of the channel's calls arrive in chunks. The handler is the one registered for the channel. */
export function setTransferableHandler(channel: string, handler: HandlerFn): void {
  transferableHandlers.set(channel, handler);
}

/** Large arguments arrive in pieces, wait on the disk, and are checked before the call they belong to is made. */
export function registerTransferHandlers(server: Pick<RpcServer, 'handle'>): void {
  const { START, CHUNK, COMMIT, ABORT } = RPC_CHANNELS.transfer;
  server.handle(START, start);
  server.handle(CHUNK, storeChunk);
  server.handle(COMMIT, commit);
  server.handle(ABORT, abort);
}

export async function cleanupTransfer(transferId: string): Promise<void> {
  const transfer = activeTransfers.get(transferId);
  if (transfer) await removeFiles(detach(transfer));
}

async function start({ clientId }: RequestContext, request: Partial<TransferRequest> | null) {
  const checked = checkRequest(request);
  const id = crypto.randomUUID();
  const dir = join(tmpdir(), `velto-transfer-${id}`);
  // The payload can be a whole conversation.
  await mkdir(dir, { recursive: true, mode: 0o700 });
  // Entered only after the directory exists, so a failed `mkdir` leaves no transfer behind.
  const transfer: TransferState = { ...checked, id, dir, ownerClientId: clientId, received: new Set() };
  activeTransfers.set(id, transfer);
  armIdleTimer(transfer);
  const size = `${checked.chunkCount} chunks, ${megabytes(checked.totalBytes)}MB`;
  log.info(`Started transfer ${id}: ${size}, channel: ${checked.channel}`);
  return { transferId: id };
}

/**
 * `largeArgIndex` has to point at a place that `args` already has, since commit replaces that
 * entry and adds none: with two arguments, 0 and 1 pass and 2 is refused. Without a checksum only
 * the length is compared later.
 */
function checkRequest(request: Partial<TransferRequest> | null): TransferRequest {
  const { totalBytes, chunkCount, channel, args, largeArgIndex, checksum } = request ?? {};
  if (!isCount(chunkCount) || chunkCount < 1) throw new Error('Invalid chunkCount');
  if (!isCount(totalBytes)) throw new Error('Invalid totalBytes');
  if (typeof channel !== 'string' || !channel) throw new Error('Missing target channel');
  if (!Array.isArray(args)) throw new Error('Missing deferred args');
  if (!transferableHandlers.has(channel)) throw new Error(`Channel ${channel} does not support chunked transfer`);
  if (!isCount(largeArgIndex) || largeArgIndex >= args.length) throw new Error('Invalid largeArgIndex');
  return { totalBytes, chunkCount, channel, args, largeArgIndex, checksum: checksum || undefined };
}

/**
 * Chunks may come in any order, and a repeated one overwrites its own file.
 */
async function storeChunk(
  context: RequestContext,
  { transferId, index, data }: { transferId: string; index: number; data: string },
) {
  const transfer = findOwned(context, transferId, `Unknown transfer: ${transferId}`);
  // With three chunks, indexes 0 to 2 pass. Because nothing else gets into `received`, its size
  // alone tells commit whether the set is complete.
  if (!isCount(index) || index >= transfer.chunkCount) throw new Error(`Invalid chunk index: ${index}`);
  if (typeof data !== 'string' || !data) throw new Error('Missing chunk data');
  await writeFile(chunkPath(transfer, index), data);
  // Counted after the write, because commit reads the file of every index as soon as the count is
  // full.
  transfer.received.add(index);
  armIdleTimer(transfer);
  const number = index + 1;
  // Goes by position and not by how many have arrived: of 25 chunks, those with index 9, 19 and 24
  // are logged.
  if (number % 10 === 0 || number === transfer.chunkCount) {
    log.info(`Received chunk ${number}/${transfer.chunkCount} for ${short(transfer)}`);
  }
  return { received: index };
}

async function commit(context: RequestContext, { transferId }: { transferId: string }): Promise<unknown> {
  const transfer = findOwned(context, transferId, `Commit failed — unknown transfer: ${transferId}`);
  const { channel, chunkCount, received } = transfer;
  log.info(`Committing transfer ${short(transfer)}: ${received.size}/${chunkCount} chunks received`);
  // Thrown while the transfer is still active, so the client can send what is missing and commit
  // again.
  if (received.size < chunkCount) throw new Error(describeMissing(transfer));
  // From here on the transfer ends whatever happens, and a second commit must not run the handler again.
  detach(transfer);
  const args = [...transfer.args];
  try {
    args[transfer.largeArgIndex] = await parsePayload(transfer, await readVerified(transfer));
  } finally {
    // Done before the handler runs, so the files don't stay on the disk for as long as it takes.
    await removeFiles(transfer);
  }
  const handler = transferableHandlers.get(channel);
  if (!handler) throw new Error(`No handler for channel: ${channel}`);
  log.info(`Reassembled ${megabytes(transfer.totalBytes)}MB payload for ${channel} — executing handler`);
  try {
    const result: unknown = await handler(context, ...args);
    log.info(`Handler ${channel} completed successfully`);
    return result;
  } catch (error) {
    log.error(`Handler ${channel} failed:`, error);
    // Passed on, so that the commit fails just as the call itself would have.
    throw error;
  }
}

async function abort(context: RequestContext, { transferId }: { transferId: string }) {
  // A transfer that was committed or has expired is no error here. That leaves `findOwned` only
  // the check of the owner, and its message is never logged.
  if (!activeTransfers.has(transferId)) return { aborted: false };
  const transfer = findOwned(context, transferId, '');
  await removeFiles(detach(transfer));
  log.warn(`Transfer aborted by client: ${short(transfer)}`);
  return { aborted: true };
}

function findOwned({ clientId }: RequestContext, transferId: string, unknownMessage: string): TransferState {
  const transfer = activeTransfers.get(transferId);
  if (!transfer) {
    log.error(unknownMessage);
    throw new Error(`Unknown transfer: ${transferId}`);
  }
  if (transfer.ownerClientId !== clientId) throw new Error('Transfer belongs to another client');
  return transfer;
}

/** Read, summed and decoded chunk by chunk, so that other clients are answered in between. */
async function readVerified(transfer: TransferState): Promise<Uint8Array<ArrayBuffer>[]> {
  const { totalBytes, checksum, chunkCount } = transfer;
  const hash = createHash('sha256');
  const chunks = [];
  let length = 0;
  // Goes by index, which restores the order whatever the order of arrival. Each chunk is decoded
  // on its own, so each has to be a complete base64 text; length and checksum are those of the
  // decoded bytes.
  for (let index = 0; index < chunkCount; index++) {
    const chunk = base64ToBytes(await readFile(chunkPath(transfer, index), 'latin1'));
    hash.update(chunk);
    chunks.push(chunk);
    length += chunk.length;
  }
  if (length !== totalBytes) throw new Error(`Payload size mismatch: expected ${totalBytes} bytes, got ${length}`);
  if (checksum !== undefined) checkSum(transfer, String(checksum), hash.digest('hex'));
  return chunks;
}

function checkSum(transfer: TransferState, expected: string, actual: string): void {
  const verdict = `expected ${expected.slice(0, 12)}..., got ${actual.slice(0, 12)}...`;
  // The digest is lowercase hex and the comparison is exact, so an uppercase checksum fails.
  if (expected !== actual) {
    log.error(`Checksum mismatch for ${short(transfer)}: ${verdict}`);
    throw new Error(`Checksum mismatch: ${verdict}`);
  }
  log.info(`Checksum verified: ${actual.slice(0, 12)}...`);
}

async function parsePayload(transfer: TransferState, chunks: Uint8Array<ArrayBuffer>[]): Promise<unknown> {
  try {
    return await parseJsonAside(chunks);
  } catch {
    const { totalBytes, chunkCount } = transfer;
    throw new Error(`Failed to parse reassembled payload (${megabytes(totalBytes)}MB, ${chunkCount} chunks)`);
  }
}

/**
 * Names at most ten indexes. If only chunk 0 of 12 arrived, 11 are missing: it lists 1 to 10, and
 * the dots stand for the last.
 */
function describeMissing({ chunkCount, received }: TransferState): string {
  const first: number[] = [];
  for (let index = 0; index < chunkCount && first.length < 10; index++) if (!received.has(index)) first.push(index);
  const count = chunkCount - received.size;
  return `Missing ${count} chunk(s): [${first.join(', ')}${count > 10 ? '...' : ''}]`;
}

/**
 * Runs without a pause, so of two calls that end the same transfer, the later one no longer finds
 * it.
 */
function detach(transfer: TransferState): TransferState {
  clearTimeout(transfer.timer);
  activeTransfers.delete(transfer.id);
  return transfer;
}

async function removeFiles({ dir }: TransferState): Promise<void> {
  // A failure is swallowed, since in commit's `finally` it would take the place of the error that
  // tells what was wrong with the payload.
  await rm(dir, { recursive: true, force: true }).catch(() => {});
}

/**
 * Starts the idle time anew, at the start and after each stored chunk.
 */
function armIdleTimer(transfer: TransferState): void {
  clearTimeout(transfer.timer);
  // A chunk that was still being written when the transfer ended must not bring its timer back.
  if (activeTransfers.get(transfer.id) !== transfer) return;
  transfer.timer = setTimeout(() => void cleanupTransfer(transfer.id), IDLE_LIMIT_MS);
  // A waiting transfer doesn't keep the process running; the exit hook removes its directory.
  transfer.timer.unref();
}

const chunkPath = ({ dir }: TransferState, index: number) => join(dir, `chunk-${String(index).padStart(6, '0')}`);
const short = ({ id }: TransferState) => id.slice(0, 8);
const megabytes = (bytes: number) => (bytes / 1_048_576).toFixed(1);

/**
 * Refuses fractions, `NaN`, negative numbers and numeric strings, so an index that passes is also
 * fit to become part of a file name.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}
