/*
 * Sends chat chunks through the stripping transform and compares what comes out as objects, so the
 * order of JSON members doesn't matter. The expected lists show the rule under test: a call's
 * pieces become one chunk, placed before the finish of its choice. The cases also fill the shared
 * metadata store, from which a later test reads the entry of oa-1.
 */
import { describe, expect, it } from 'vitest';
import { toolMetadataStore } from '../tool-metadata-store.ts';
import { createOpenAiSseStrippingStream } from './openai-chat-stream.ts';
import { dataLines, readData, runStream } from './stream-fixture.ts';

const base = { id: 'chat-1', object: 'chat.completion.chunk', created: 1, model: 'm' };
const chunk = (delta: object, finish_reason: string | null = null, index = 0) => ({
  ...base,
  choices: [{ index, delta, finish_reason }],
});
const opening = (index: number, id: string, args = '') => ({
  tool_calls: [{ index, id, type: 'function', function: { name: 'read', arguments: args } }],
});
/**
 * Serves for a call's first piece as well as for the whole call expected at the end, since both
 * have the same form.
 */
const begin = (index: number, id: string, args?: string) => chunk(opening(index, id, args));
const more = (index: number, args: string) => chunk({ tool_calls: [{ index, function: { arguments: args } }] });
const text = (content: string) => chunk({ content });
const finish = chunk({}, 'tool_calls');
/**
 * Comes after the finish and has no choices, yet it must reach the receiver.
 */
const usage = { ...base, choices: [], usage: { total_tokens: 3 } };

/**
 * In the relay case, index 1 has no call yet, so its pieces go to oa-9 as shifted arguments:
 * {"a":1} is whole, {"b" starts a second text and :2} completes it. Merged with the call's own {}
 * they give {"a":1,"b":2}. In the case of a shared index, oa-8 comes under index 0 with a new id.
 * It begins a second call, which moves to the free index 1, and the following piece for index 0
 * goes to it as the latest.
 */
const cases: [name: string, received: unknown[], expected: unknown[]][] = [
  [
    'joins a call that is split over many chunks',
    [
      chunk({ role: 'assistant', content: null }),
      text('Grüße 🎉'),
      begin(0, 'oa-1'),
      ...[...'{"_displayName":"Über 🎉","_intent":"Look","path":"/ä🎉"}'].map((letter) => more(0, letter)),
      finish,
      usage,
      '[DONE]',
    ],
    [
      chunk({ role: 'assistant', content: null }),
      text('Grüße 🎉'),
      begin(0, 'oa-1', '{"path":"/ä🎉"}'),
      finish,
      usage,
      '[DONE]',
    ],
  ],
  [
    'keeps two calls apart whose pieces alternate',
    [begin(0, 'oa-2'), begin(1, 'oa-3', '{"b"'), more(0, '{"a"'), more(1, ':2}'), more(0, ':1}'), finish, '[DONE]'],
    [begin(0, 'oa-2', '{"a":1}'), begin(1, 'oa-3', '{"b":2}'), finish, '[DONE]'],
  ],
  [
    'gives calls before "[DONE]" when no finish came',
    [begin(0, 'oa-4', '{"a":1}'), '[DONE]'],
    [begin(0, 'oa-4', '{"a":1}'), '[DONE]'],
  ],
  [
    'gives calls at the end when neither a finish nor "[DONE]" came',
    [begin(0, 'oa-5', '{"a"'), more(0, ':1}')],
    [begin(0, 'oa-5', '{"a":1}')],
  ],
  [
    'gives a call before the finish that came in the same chunk, and keeps its text',
    [chunk({ content: 'So', ...opening(0, 'oa-6', '{"a":1}') }, 'tool_calls')],
    [begin(0, 'oa-6', '{"a":1}'), chunk({ content: 'So' }, 'tool_calls')],
  ],
  [
    'gives calls that share an index one of their own',
    [begin(0, 'oa-7', '{"a":1}'), begin(0, 'oa-8', '{"b":'), more(0, '2}'), finish],
    [begin(0, 'oa-7', '{"a":1}'), begin(1, 'oa-8', '{"b":2}'), finish],
  ],
  [
    'takes arguments that a relay sends under the next index',
    [
      begin(0, 'oa-9', '{}'),
      more(1, '{"a":1}'),
      more(1, '{"b"'),
      more(1, ':2}'),
      begin(1, 'oa-10'),
      more(2, '{"c":3}'),
      finish,
    ],
    [begin(0, 'oa-9', '{"a":1,"b":2}'), begin(1, 'oa-10', '{"c":3}'), finish],
  ],
  [
    'ends only the calls of the choice that is finished',
    [
      begin(0, 'oa-11', '{"a":1}'),
      chunk({ ...opening(0, 'oa-12', '{"b":2}') }, null, 1),
      finish,
      chunk({}, 'tool_calls', 1),
    ],
    [
      begin(0, 'oa-11', '{"a":1}'),
      finish,
      chunk({ ...opening(0, 'oa-12', '{"b":2}') }, null, 1),
      chunk({}, 'tool_calls', 1),
    ],
  ],
  [
    'passes arguments that were cut off, without the two fields',
    [begin(0, 'oa-13', '{"_intent":"x","text":"unfin'), finish],
    [begin(0, 'oa-13', '{"text":"unfin'), finish],
  ],
  ['gives a call without arguments an empty object', [begin(0, 'oa-14'), finish], [begin(0, 'oa-14', '{}'), finish]],
  [
    'passes calls of free text',
    [chunk({ tool_calls: [{ index: 0, id: 'x', type: 'custom', custom: { name: 'patch', input: 'a' } }] }), finish],
    [chunk({ tool_calls: [{ index: 0, id: 'x', type: 'custom', custom: { name: 'patch', input: 'a' } }] }), finish],
  ],
];

describe('OpenAI chat stream', () => {
  it.each(cases)('%s', async (_name, received, expected) => {
    // One byte at a time cuts characters as well as lines. Every size needs a new stream: a stream
    // remembers the ids it gave out, and would replace a repeated one by a random id.
    for (const size of [1, 7, Infinity]) {
      const output = await runStream(createOpenAiSseStrippingStream(), dataLines(...received), size);
      expect(readData(output)).toEqual(expected);
    }
  });

  it('keeps what the model said about its call', () => {
    // Both fields arrived one character per chunk, so they could be read just from the joined
    // arguments.
    expect(toolMetadataStore.get('oa-1')).toEqual({ intent: 'Look', displayName: 'Über 🎉' });
  });

  it('names a call that came without an id', async () => {
    const [released] = readData(await runStream(createOpenAiSseStrippingStream(), dataLines(begin(0, '', '{}'))));
    // An empty id counts as none. The new one is random, so the test checks its form alone.
    expect(released).toMatchObject({
      choices: [{ delta: { tool_calls: [{ id: expect.stringMatching(/^call_.+/) }] } }],
    });
  });

  it('passes other lines and takes a last event without its line end', async () => {
    const stream = `: keep-alive\n\ndata:untouched\n${dataLines(begin(0, 'oa-15', '{}')).trimEnd()}`;
    const output = await runStream(createOpenAiSseStrippingStream(), stream);
    // The empty line after the comment is gone, "data:" without a blank passes as an ordinary
    // line, and the last event has its line ends back.
    expect(output).toBe(`: keep-alive\ndata:untouched\n${dataLines(begin(0, 'oa-15', '{}'))}`);
  });
});
