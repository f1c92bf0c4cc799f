/*
 * Sends Anthropic event streams through the stripping transform and compares the text that comes
 * out, character by character. The cases also fill the shared metadata store, which the last test
 * reads, so that test needs them to have run before it. Each case has tool ids of its own, so that
 * none overwrites another's entry.
 */
import { describe, expect, it } from 'vitest';
import { toolMetadataStore } from '../tool-metadata-store.ts';
import { createAnthropicSseStrippingStream } from './anthropic-stream.ts';
import { runStream } from './stream-fixture.ts';

/**
 * Has the same form as the events the transform writes, so an event that passes can be expected
 * unchanged.
 */
const event = (type: string, fields: object = {}) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
const start = (index: number, id: string) =>
  event('content_block_start', { index, content_block: { type: 'tool_use', id, name: 'read', input: {} } });
const input = (index: number, partial_json: string) =>
  event('content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } });
const text = (index: number, words: string) =>
  event('content_block_delta', { index, delta: { type: 'text_delta', text: words } });
const stop = (index: number) => event('content_block_stop', { index });
const end = event('message_stop');
/**
 * Twenty thousand objects inside each other, a risk for code that walks JSON by recursion; it must
 * come out as it went in.
 */
const deep = '{"a":'.repeat(20_000) + '1' + '}'.repeat(20_000);

/**
 * In the expected texts a tool's input is a single delta right before its stop. Other text that
 * arrived between the pieces therefore comes earlier: "more" is received amid the input of an-1
 * and expected ahead of it.
 */
const cases: [name: string, received: string, expected: string][] = [
  [
    'gives a tool its whole input without the two fields, and text as it comes',
    text(0, 'Grüße 🎉\u2028') +
      start(1, 'an-1') +
      input(1, '') +
      input(1, '{"_displayName":"Über 🎉","_int') +
      text(0, 'more') +
      input(1, 'ent":"Look","path":"/ä') +
      input(1, '🎉"}') +
      stop(1) +
      end,
    text(0, 'Grüße 🎉\u2028') + start(1, 'an-1') + text(0, 'more') + input(1, '{"path":"/ä🎉"}') + stop(1) + end,
  ],
  [
    'keeps two tools apart whose inputs arrive together',
    start(0, 'an-2') +
      start(1, 'an-3') +
      input(0, '{"a":') +
      input(1, '{"b":') +
      input(0, '1}') +
      input(1, '2}') +
      stop(1) +
      stop(0),
    start(0, 'an-2') + start(1, 'an-3') + input(1, '{"b":2}') + stop(1) + input(0, '{"a":1}') + stop(0),
  ],
  ['sends nothing for a tool without input', start(0, 'an-4') + input(0, '') + stop(0), start(0, 'an-4') + stop(0)],
  [
    'gives the input of a tool whose end never came',
    start(0, 'an-5') + input(0, '{"a":1}'),
    start(0, 'an-5') + input(0, '{"a":1}'),
  ],
  [
    'passes input that is nested without end',
    start(0, 'an-7') + input(0, deep) + stop(0),
    start(0, 'an-7') + input(0, deep) + stop(0),
  ],
  ['processes a last event without its empty line', text(0, 'Hi') + end.trimEnd(), text(0, 'Hi') + end],
  [
    'cleans input that was cut off',
    start(0, 'an-6') + input(0, '{"_intent":"a \\"b\\"","text":"unfin') + stop(0),
    start(0, 'an-6') + input(0, '{"text":"unfin') + stop(0),
  ],
  [
    'drops comments and nameless events, and takes data without a blank',
    `: keep-alive\n\ndata: {"type":"ping"}\n\nevent:ping\r\ndata:{"type":"ping"}\r\n\r\n`,
    event('ping'),
  ],
  [
    'passes data that is no JSON',
    'event: content_block_delta\ndata: {oops\n\n',
    'event: content_block_delta\ndata: {oops\n\n',
  ],
];

describe('Anthropic stream', () => {
  // Cut after each byte, in the middle of characters and lines, and not at all.
  it.each(cases)('%s', async (_name, received, expected) => {
    // Each size gets a new transform, because one keeps its buffers from line to line.
    for (const size of [1, 7, Infinity]) {
      expect(await runStream(createAnthropicSseStrippingStream(), received, size)).toBe(expected);
    }
  });

  it('keeps what the model said about its call', () => {
    expect(toolMetadataStore.get('an-1')).toEqual({ intent: 'Look', displayName: 'Über 🎉' });
    // The input of an-6 had an intent but was cut off. It can't be parsed, so the field is removed
    // from the raw text and nothing is stored.
    expect(toolMetadataStore.get('an-6')).toBeUndefined();
  });
});
