import { describe, expect, it } from 'vitest';
import { toolMetadataStore } from '../tool-metadata-store.ts';
import { createOpenAiResponsesSseStrippingStream } from './openai-responses-stream.ts';
import { dataLines, readData, runStream } from './stream-fixture.ts';

const RAW = '{"_intent":"Look","_displayName":"Über 🎉","path":"/ä"}';
const CLEAN = '{"path":"/ä"}';
const done = (args: string, fields: object = {}) => ({
  type: 'response.function_call_arguments.done',
  arguments: args,
  ...fields,
});
const item = (args: string, fields: object = {}) => ({
  type: 'response.output_item.done',
  item: { type: 'function_call', name: 'read', arguments: args, ...fields },
});
const completed = { type: 'response.completed', response: { output: [item(RAW).item] } };

const cases: [name: string, received: unknown, expected: unknown][] = [
  ["cleans a finished call's arguments", done(RAW, { call_id: 'rs-1' }), done(CLEAN, { call_id: 'rs-1' })],
  ['cleans a finished item', item(RAW, { call_id: 'rs-2' }), item(CLEAN, { call_id: 'rs-2' })],
  ['leaves a call without id', item(RAW), item(RAW)],
  ['leaves arguments that are no JSON', item('{oops', { call_id: 'rs-3' }), item('{oops', { call_id: 'rs-3' })],
  ['passes the completed response', completed, completed],
  ['passes the end', '[DONE]', '[DONE]'],
];

describe('OpenAI Responses stream', () => {
  it.each(cases)('%s', async (_name, received, expected) => {
    for (const size of [1, Infinity]) {
      const output = await runStream(createOpenAiResponsesSseStrippingStream(), dataLines(received), size);
      expect(readData(output)).toEqual([expected]);
    }
  });

  it('keeps what the model said about its call', () => {
    expect(toolMetadataStore.get('rs-2')).toEqual({ intent: 'Look', displayName: 'Über 🎉' });
  });
});
