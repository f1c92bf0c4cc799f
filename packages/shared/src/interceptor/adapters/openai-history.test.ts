/*
 * Tests how the two OpenAI adapters repair a history and which ones they refuse. Small builders
 * make calls and results, and two helpers run the repair followed by the validation on one body,
 * then return what is left of it. A refusal therefore means that the fault got past the repair.
 */
import { describe, expect, it } from 'vitest';
import type { JsonObject } from '../metadata-fields.ts';
import { openAiAdapter } from './openai-chat.ts';
import { openAiResponsesAdapter } from './openai-responses.ts';
import { hashShortString } from './openai-responses-history.ts';

const call = (id: unknown, name = 'read') => ({ id, type: 'function', function: { name, arguments: '{}' } });
const asks = (...tool_calls: object[]) => ({ role: 'assistant', tool_calls });
const result = (tool_call_id?: string) => ({ role: 'tool', tool_call_id, content: '' });
const item = (call_id?: string, more: object = {}) => ({
  type: 'function_call',
  call_id,
  name: 'read',
  arguments: '{}',
  ...more,
});
const output = (call_id?: string) => ({ type: 'function_call_output', call_id, output: '' });

/**
 * Keeps the order that validation depends on: the repair inside injectMetadataIntoHistory comes
 * first.
 */
function checkChat(messages: unknown[]): unknown {
  const body: JsonObject = { messages };
  openAiAdapter.injectMetadataIntoHistory(body);
  openAiAdapter.validateOutgoingBody!(body);
  return body.messages;
}

function checkResponses(input: unknown[], more: object = {}): unknown {
  const body: JsonObject = { input, ...more };
  openAiResponsesAdapter.injectMetadataIntoHistory(body);
  openAiResponsesAdapter.validateOutgoingBody!(body);
  return body.input;
}

describe('chat history', () => {
  // None of these histories has a call without an id, so the repair leaves them alone. That is why
  // even the result without an id reaches the validator instead of being dropped.
  it.each<[string, unknown[], string, string]>([
    [
      'an id used twice',
      [asks(call('a')), result('a'), asks(call('a'))],
      'duplicate_tool_call_id',
      'messages[2].tool_calls[*] reuses id "a" already seen earlier',
    ],
    [
      'a blank name',
      [asks(call('a', '  '))],
      'empty_tool_name',
      'messages[0].tool_calls[*] (id="a") has empty function.name',
    ],
    [
      'a result before its call',
      [result('a'), asks(call('a'))],
      'orphaned_function_call_output',
      'messages[0] (role=tool) references unknown tool_call_id "a"',
    ],
    ['a result without an id', [result()], 'missing_tool_call_id', 'messages[0] (role=tool) missing tool_call_id'],
  ])('refuses %s', (_name, messages, code, detail) => {
    const message = `[openai] Outgoing body rejected: ${code} — ${detail}`;
    expect(() => checkChat(messages)).toThrow(
      expect.objectContaining({ name: 'MalformedBodyError', code, detail, message }),
    );
  });

  it('drops calls without an id, and then results that belong to none', () => {
    // Two calls lack a usable id, which sets off the pruning of results: 'lost' and the one
    // without an id go, while 'a' stays. The last message loses its only call and keeps just its
    // role.
    const history = [asks(call(''), call('a')), result('a'), result('lost'), result(), asks(call(undefined))];
    expect(checkChat(history)).toEqual([asks(call('a')), result('a'), { role: 'assistant' }]);
  });

  it('takes calls of free text', () => {
    // A custom call has its name under `custom`, so it must not be refused for lacking
    // `function.name`.
    const messages = [asks({ id: 'a', type: 'custom', custom: { name: 'patch', input: '' } }), result('a')];
    expect(checkChat(messages)).toEqual(messages);
  });
});

describe('Responses history', () => {
  // The output that precedes its call survives the repair, which collects all ids beforehand, and
  // is then refused by the validator, which goes in order.
  it.each<[string, unknown[], string, string]>([
    [
      'an id used twice',
      [item('a'), item('a')],
      'duplicate_tool_call_id',
      'input[1] (type=function_call) reuses call_id "a"',
    ],
    [
      'a blank name',
      [item('a', { name: ' ' })],
      'empty_tool_name',
      'input[0] (type=function_call, call_id="a") has empty name',
    ],
    [
      'an output before its call',
      [output('a'), item('a')],
      'orphaned_function_call_output',
      'input[0] (type=function_call_output) references unknown call_id "a"',
    ],
  ])('refuses %s', (_name, input, code, detail) => {
    expect(() => checkResponses(input)).toThrow(expect.objectContaining({ code, detail, adapter: 'openai-responses' }));
  });

  it('names calls without an id, and drops outputs that belong to none', () => {
    const text = { role: 'user', content: 'Hi' };
    const input = [text, output(), item('a'), item(undefined, { arguments: 'abc' }), output('lost'), output('a')];
    // The made-up id holds position 3, counted before any output is removed, then the name and the
    // hash of 'abc'. The outputs without an id and with 'lost' are gone.
    expect(checkResponses(input)).toEqual([
      text,
      item('a'),
      item('repaired_3_read_3772q3', { arguments: 'abc' }),
      output('a'),
    ]);
    // With no characters to mix in, the start value 5381 is written in base 36: 4·1296 + 5·36 +
    // 17, and 17 is 'h'.
    expect(hashShortString('')).toBe('45h');
  });

  // With previous_response_id set, a call that is absent from `input` is no fault, so the output
  // is neither dropped nor refused.
  it('keeps outputs whose call the service holds', () => {
    expect(checkResponses([output('a')], { previous_response_id: 'r' })).toEqual([output('a')]);
  });
});
