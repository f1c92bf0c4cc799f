/*
 * Runs withSilences over scripted message sequences and counts the SILENCE marks that come out
 * between them. A reader loop collects everything in the background while the test pushes
 * messages, moves the fake clock on and then closes the stream.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SILENCE_MS } from '../../backend/silence.ts';
import { createPushableInputStream } from '../process/pushable-stream.ts';
import type { SDKMessage } from '../sdk-types.ts';
import { SILENCE, withSilences } from './silence.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const status = (value: string | null) => ({ type: 'system', subtype: 'status', status: value });
const streamed = (type: string) => ({ type: 'stream_event', parent_tool_use_id: null, event: { type } });
const retry = { type: 'system', subtype: 'api_retry', error_status: 429 };

// Each row holds the messages of a turn and the number of marks expected from the pause after the
// last of them.
it.each([
  ['that never begins to answer', [status('requesting')], 1],
  ['that stops in mid-answer', [status('requesting'), streamed('content_block_delta')], 1],
  ['whose answer is whole, while its tool runs', [streamed('message_stop'), { type: 'assistant' }], 0],
  ['that was not asked yet', [{ type: 'system', subtype: 'init' }], 0],
  ['that is asked again after a pause', [status('requesting'), retry], 0],
  ['whose conversation is compacted', [status('requesting'), status('compacting')], 0],
])('tells of the silence of a model %s', async (_, messages, silences) => {
  const channel = createPushableInputStream<SDKMessage>();
  const read: unknown[] = [];
  const reading = (async () => {
    for await (const message of withSilences(channel.stream)) read.push(message);
  })();
  for (const message of messages) channel.push(message as unknown as SDKMessage);
  // Three times the limit shows that one wait gets one mark at most: after yielding SILENCE, the
  // generator waits for the pending message without a new timer.
  await vi.advanceTimersByTimeAsync(SILENCE_MS * 3);
  channel.push({ type: 'result' } as SDKMessage);
  channel.end();
  await reading;
  expect(read.filter((message) => message === SILENCE)).toHaveLength(silences);
  // The marks are only added: every real message still arrives once and in order.
  expect(read.filter((message) => message !== SILENCE)).toEqual([...messages, { type: 'result' }]);
});
