/*
 * Rewrites an Anthropic event stream so that tool inputs lose their metadata fields. Lines gather
 * into an event until an empty line ends it. The event then passes on, or, if it is a piece of a
 * tracked tool's input, goes into that tool's buffer. The block's stop, or the end of the stream,
 * gives the buffer out as one delta. Buffers are kept by block index, so inputs may arrive
 * interleaved.
 */
import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import { parseObject, stripMetadataFieldsFromRawJson, takeMetadata, type JsonObject } from '../metadata-fields.ts';
import { createLineTransform, type LineProcessor } from './line-transform.ts';

interface TrackedToolBlock {
  id: string;
  name: string;
  index: unknown;
  bufferedJson: string;
}

/** Holds a tool's input back until it is whole; everything else passes at once. */
class AnthropicEvents implements LineProcessor {
  #trackedBlocks = new Map<unknown, TrackedToolBlock>();
  #event = '';
  #data: string | undefined;
  #count = 0;

  line(line: string): string {
    if (line === '') return this.#finishEvent();
    const value = line.slice(line.indexOf(':') + 1).trimStart();
    if (value && line.startsWith('event:')) this.#event = value;
    // Several data lines of one event are joined by line breaks, which writeEvent turns back into
    // separate data lines. A line with neither prefix, such as a comment, is dropped.
    if (value && line.startsWith('data:')) this.#data = this.#data === undefined ? value : `${this.#data}\n${value}`;
    return '';
  }

  end(rest: string): string {
    // The last event may lack its empty line. It is finished before the open blocks are collected,
    // since it can still add to one or close it.
    const last = (rest ? this.line(rest) : '') + this.#finishEvent();
    const unfinished = [...this.#trackedBlocks.values()].map(consolidate).join('');
    this.#trackedBlocks.clear();
    debugLog(`[SSE] Stream flush complete. Total events processed: ${this.#count}`);
    return last + unfinished;
  }

  #finishEvent(): string {
    const type = this.#event;
    const data = this.#data;
    this.#event = '';
    this.#data = undefined;
    if (!type || data === undefined) return '';
    this.#count++;
    return this.#process(type, data);
  }

  #process(type: string, data: string): string {
    const asReceived = writeEvent(type, data);
    if (!type.startsWith('content_block_')) return asReceived;
    const event = parseObject(data);
    if (!event) return asReceived;
    if (type === 'content_block_start') this.#track(event);
    const block = this.#trackedBlocks.get(event.index);
    if (!block) return asReceived;
    if (type === 'content_block_stop') {
      this.#trackedBlocks.delete(event.index);
      // The input must go out before the stop, which tells the receiver that the block is
      // complete.
      return consolidate(block) + asReceived;
    }
    if (type !== 'content_block_delta' || !isRecord(event.delta) || event.delta.type !== 'input_json_delta') {
      return asReceived;
    }
    // The piece is swallowed here; consolidate sends it later with the others.
    block.bufferedJson += typeof event.delta.partial_json === 'string' ? event.delta.partial_json : '';
    return '';
  }

  #track({ index, content_block: block }: JsonObject): void {
    if (!isRecord(block) || block.type !== 'tool_use') return;
    const { id, name } = block;
    if (typeof id !== 'string' || !id || name === undefined) return;
    this.#trackedBlocks.set(index, { id, name: String(name), index, bufferedJson: '' });
  }
}

function consolidate({ id, name, index, bufferedJson }: TrackedToolBlock): string {
  // A tool without input gets no delta, just its start and stop.
  if (!bufferedJson) return '';
  let input = takeMetadata(id, name, bufferedJson);
  if (input === undefined) {
    debugLog(`[SSE Strip] Failed to parse buffered JSON for ${name} (${id}), stripping via regex`);
    input = stripMetadataFieldsFromRawJson(bufferedJson);
  }
  const delta = { type: 'input_json_delta', partial_json: input };
  return writeEvent('content_block_delta', JSON.stringify({ type: 'content_block_delta', index, delta }));
}

/**
 * Each line of the data needs its own prefix, or the receiver would lose all after the first.
 */
const writeEvent = (type: string, data: string) => `event: ${type}\ndata: ${data.replaceAll('\n', '\ndata: ')}\n\n`;

export const createAnthropicSseStrippingStream = (): TransformStream<Uint8Array, Uint8Array> =>
  createLineTransform(new AnthropicEvents());
