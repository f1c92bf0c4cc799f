/*
 * Tests how the three API adapters rewrite requests: metadata fields added to tool schemas, stored
 * metadata put back into past calls, the choice of adapter by hint and URL, and the Anthropic
 * cache and beta-header changes. A fresh home directory is set up in `home` before each test, and
 * settings are written there as config.json before the adapter runs. The adapters change bodies in
 * place, so several checks look at the objects that were passed in rather than at a return value.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { JsonObject } from '../metadata-fields.ts';
import { toolMetadataStore } from '../tool-metadata-store.ts';
import { anthropicAdapter } from './anthropic.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { openAiAdapter } from './openai-chat.ts';
import { openAiResponsesAdapter } from './openai-responses.ts';
import { findAdapter } from './select-adapter.ts';

let home: TestHome;
beforeEach(() => {
  home = makeTestHome();
  home.enter();
});
afterEach(() => home.dispose());
const useSettings = (settings: object) => writeFileSync(join(home.configDir, 'config.json'), JSON.stringify(settings));

const schemaOf = (more: object = {}) => ({ type: 'object', properties: { a: {} }, required: ['a'], ...more });
const chatTool = (name: string, parameters: unknown, more: object = {}) => ({
  type: 'function',
  function: { name, parameters, ...more },
});

describe('tool schemas', () => {
  // Each pair holds an adapter and a builder that puts the name and schema where that API keeps
  // them, so one test body covers all three. The extra fields land beside the name: on the tool
  // itself, or inside `function` for chat.
  const kinds: [ApiAdapter, (name: string, schema: unknown, more?: object) => JsonObject][] = [
    [anthropicAdapter, (name, input_schema, more) => ({ name, input_schema, ...more })],
    [openAiAdapter, chatTool],
    [openAiResponsesAdapter, (name, parameters, more) => ({ type: 'function', name, parameters, ...more })],
  ];

  it.each(kinds)('$name: both fields are asked for', (adapter, tool) => {
    useSettings({ richToolDescriptions: false });
    // The schemas are kept in variables because the adapter edits these very objects, and the
    // checks below read them directly.
    const strict = schemaOf({ additionalProperties: false });
    const closed = schemaOf({ additionalProperties: false });
    const open = schemaOf({ additionalProperties: true });
    const own = schemaOf();
    // The last entry carries no schema at all, so the run also shows that such a tool causes no
    // error.
    const tools = [
      tool('mcp__a', closed),
      tool('mcp__b', open),
      tool('mcp__c', strict, { strict: true }),
      tool('own', own),
      { type: 'web_search', name: 'mcp__d' },
    ];
    adapter.addMetadataToTools({ tools });
    expect(closed).toMatchObject({
      properties: { a: {}, _intent: { type: 'string' }, _displayName: { type: 'string' } },
      required: ['a', '_displayName', '_intent'],
    });
    // A closed schema loses its `additionalProperties: false` when the tool is not strict, while
    // an explicit true stays as it was.
    expect(closed).not.toHaveProperty('additionalProperties');
    expect(open).toHaveProperty('additionalProperties', true);
    // Without it, the service refuses every request that has the tool.
    expect(strict).toHaveProperty('additionalProperties', false);
    // With richToolDescriptions set to false, the tool outside the mcp__ names keeps its schema.
    // The second run below, without that setting, adds both fields to it, so `required` grows from
    // one entry to three.
    expect(own).toEqual(schemaOf());
    useSettings({});
    // Puts the clock one second ahead for the second run, so code that goes by Date.now() sees
    // time pass since the first.
    vi.useFakeTimers({ now: Date.now() + 1000 });
    adapter.addMetadataToTools({ tools: [tool('own', own)] });
    vi.useRealTimers();
    expect(own.required).toHaveLength(3);
  });

  it('reaches tools that are items of the conversation', () => {
    const parameters = schemaOf();
    // The tools sit in an entry of `input` here, not in `body.tools`.
    const item = { type: 'additional_tools', tools: [{ type: 'function', name: 'mcp__a', parameters }] };
    openAiResponsesAdapter.addMetadataToTools({ input: [item] });
    expect(parameters.required).toHaveLength(3);
  });
});

describe('what the model said about its calls goes back into the history', () => {
  const both = { _displayName: 'Read Notes', _intent: 'Learn' };
  // Results are compared as JSON text, so key order counts: restored fields come first, and a
  // field the call already has keeps its own value and place. In the second case only _displayName
  // is added, ahead of `path`, and 'Own' stays.
  const cases: [name: string, id: string, input: object, expected: object][] = [
    ['both, in front', 'ad-1', { path: 'a' }, { ...both, path: 'a' }],
    [
      'only the missing one',
      'ad-1',
      { path: 'a', _intent: 'Own' },
      { _displayName: 'Read Notes', path: 'a', _intent: 'Own' },
    ],
    ['nothing for an unknown call', 'ad-0', { path: 'a' }, { path: 'a' }],
    ['no empty text', 'ad-2', { path: 'a' }, { _intent: 'Learn', path: 'a' }],
  ];
  it.each(cases)('%s', (_name, id, input, expected) => {
    toolMetadataStore.set('ad-1', { displayName: 'Read Notes', intent: 'Learn' });
    toolMetadataStore.set('ad-2', { displayName: '', intent: 'Learn' });
    // The same input is offered in the form of each API: as an object for Anthropic, as JSON text
    // for the other two.
    const json = JSON.stringify(input);
    const block = { type: 'tool_use', id, input };
    const call = { id, function: { name: 'read', arguments: json } };
    const item = { type: 'function_call', call_id: id, name: 'read', arguments: json };
    anthropicAdapter.injectMetadataIntoHistory({ messages: [{ role: 'assistant', content: [block] }] });
    openAiAdapter.injectMetadataIntoHistory({ messages: [{ role: 'assistant', tool_calls: [call] }] });
    openAiResponsesAdapter.injectMetadataIntoHistory({ input: [item] });
    const found = [JSON.stringify(block.input), call.function.arguments, item.arguments];
    expect(found).toEqual(Array.from({ length: 3 }, () => JSON.stringify(expected)));
  });
});

describe('choice of the API', () => {
  // An empty hint leaves the choice to the URL, and so does one that matches no adapter, such as
  // 'google-generative-ai'. A known hint is trimmed and wins over the URL. When a URL holds both
  // /responses and /chat/completions, the Responses adapter is taken.
  const cases: [hint: string, url: string, expected: string | undefined][] = [
    ['', 'https://api.anthropic.com/v1/messages', 'anthropic'],
    ['', 'https://example.com/v1/messages', undefined],
    ['', 'https://example.com/responses/chat/completions', 'openai-responses'],
    ['google-generative-ai', 'https://example.com/chat/completions', 'openai'],
    [' openai-completions ', 'https://api.anthropic.com/v1/messages', 'openai'],
    ['openai-codex-responses', 'https://example.com', 'openai-responses'],
  ];
  it.each(cases)('%j, %s', (hint, url, expected) => {
    vi.stubEnv('VELTO_PI_MODEL_API', hint);
    vi.stubEnv('ANTHROPIC_BASE_URL', '');
    expect(findAdapter(url)?.name).toBe(expected);
  });
});

describe('Anthropic requests', () => {
  const control = (type: string, ttl?: string) => ({ cache_control: { type, ...(ttl && { ttl }) } });
  // A function, because modifyRequest edits the body in place and each call needs a new one. The
  // markers differ on purpose: 1h, 5m, no ttl, another type, and one on an empty text.
  const body = () => ({
    tools: [control('ephemeral', '1h'), control('other', '1h')],
    system: [{ type: 'text', text: '', ...control('ephemeral') }],
    messages: [{ content: 'text' }, { content: [control('ephemeral', '5m')] }],
    ...control('ephemeral'),
  });
  const modify = (headers?: RequestInit['headers']) => anthropicAdapter.modifyRequest!('', { headers }, body());

  it('sets one lifetime for all that is cached', () => {
    // Whatever the setting, the marker of type 'other' keeps its 1h and the one on the empty text
    // disappears. The remaining three take the given ttl, or have none.
    const withTtl = (ttl?: string) => ({
      tools: [control('ephemeral', ttl), control('other', '1h')],
      system: [{ type: 'text', text: '' }],
      messages: [{ content: 'text' }, { content: [control('ephemeral', ttl)] }],
      ...control('ephemeral', ttl),
    });
    expect(modify().body).toEqual(withTtl());
    // Swaps in a new home before the other setting is written; afterEach then disposes of the new
    // one.
    home.dispose();
    home = makeTestHome();
    home.enter();
    useSettings({ extendedPromptCache: true });
    expect(modify().body).toEqual(withTtl('1h'));
  });

  it.each([
    ['one, context-1m-2025-08-07, two', 'one, two'],
    ['context-1m-2025-08-07', ''],
    ['one', 'one'],
  ])('without the long context, %j becomes %j', (before, after) => {
    expect(modify({ 'anthropic-beta': before }).options.headers).toEqual({ 'anthropic-beta': before });
    useSettings({ enable1MContext: false });
    // A plain record and a Headers object both come out as a plain record. Removing the sole entry
    // leaves the header there with an empty value.
    for (const headers of [{ 'anthropic-beta': before }, new Headers({ 'anthropic-beta': before })]) {
      expect(modify(headers).options.headers).toEqual({ 'anthropic-beta': after });
    }
  });
});
