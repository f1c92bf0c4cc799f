/*
 * Checks how the tools of connected sources reach the model and how its calls come back, with a
 * pool whose tools and answers the tests control. The pool answers from a shared map, and
 * setSourceServers tells the agent that the set has changed, so the two are altered together, the
 * map first. One agent and one session go through all tests in order. A test that adds a source
 * therefore takes it away again, and the later ones count on "notion" being known but not
 * connected.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { AgentSource, SourcePool } from '../backend/types.ts';
import { setPermissionMode } from '../../permissions/mode-manager.ts';
import type { ClaudeAgent } from './claude-agent.ts';
import { ofType, runTurn, startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';

type Tool = ReturnType<SourcePool['getTools']>[number];

/**
 * The schema names no properties, which is the case that the first test is about.
 */
const list: Tool = { name: 'list_issues', description: 'Lists issues', inputSchema: { type: 'object' } };
const source = (slug: string): AgentSource => ({
  folderPath: '',
  config: { slug, name: slug, type: 'mcp', enabled: true },
});

let claude: ClaudeFixture;
let agent: ClaudeAgent;
/**
 * Only "linear" has tools at first. "notion" is among the agent's sources below but missing here,
 * so a call to it is refused until it is activated.
 */
const tools = new Map<string, Tool[]>([['linear', [list]]]);
const callTool = vi.fn<SourcePool['callTool']>();

beforeAll(async () => {
  claude = await startClaudeFixture();
  const mcpPool: SourcePool = {
    sync: async () => {},
    disconnectAll: async () => {},
    // Read from the map at each call, so a source counts as connected as soon as a test adds its
    // tools.
    getConnectedSlugs: () => [...tools.keys()],
    getProxyToolDefs: () => [],
    isProxyTool: () => false,
    getTools: (slug) => tools.get(slug) ?? [],
    callTool,
  };
  agent = claude.createAgent({ mcpPool });
  agent.setAllSources([source('linear'), source('notion')]);
  await agent.setSourceServers({ linear: {} }, {});
  // "session" is the id that the fixture gives when none is named. This must follow createAgent,
  // which clears the mode of an id it meets for the first time.
  setPermissionMode('session', 'allow-all');
});
beforeEach(() => {
  // The reset drops earlier calls, which could otherwise satisfy a later toHaveBeenCalledWith, and
  // any implementation that a test put in place.
  callTool.mockReset().mockResolvedValue({ content: 'no issues', isError: false });
});
afterAll(() => claude.dispose());

const call = (name: string, input: Record<string, unknown> = {}) => ({ name, input });

it('hands every argument to a tool that declares none', async () => {
  claude.fake.script({ tools: [call('mcp__linear__list_issues', { team: 'core', limit: 5 })] }, { text: 'None.' });
  const events = await runTurn(agent, 'Any issues?');
  expect(callTool).toHaveBeenCalledWith('mcp__linear__list_issues', { team: 'core', limit: 5 });
  expect(ofType(events, 'tool_result')[0]).toMatchObject({ result: 'no issues', isError: false });
});

it('gives the model the whole of what a source says of its arguments', async () => {
  // Has the parts that a conversion to a simpler form could lose: a reference with its definition,
  // a type that admits null, a default and a maximum.
  const inputSchema = {
    type: 'object',
    properties: { parent: { $ref: '#/$defs/Page' }, size: { type: ['integer', 'null'], default: 5, maximum: 9 } },
    required: ['parent'],
    $defs: { Page: { type: 'object', properties: { id: { type: 'string' } }, required: ['id'] } },
  };
  tools.set('pages', [{ name: 'create', inputSchema }]);
  await agent.setSourceServers({ linear: {}, pages: {} }, {});
  claude.fake.script({ text: 'Ready.' });
  await runTurn(agent, 'Can you make a page?');
  const offered = claude.fake.requests.at(-1)!.body.tools as { name: string; input_schema: unknown }[];
  expect(offered.find(({ name }) => name === 'mcp__pages__create')?.input_schema).toMatchObject(inputSchema);
  tools.delete('pages');
  await agent.setSourceServers({ linear: {} }, {});
});

it('offers the tools of a source that was added between two turns', async () => {
  tools.set('notion', [{ name: 'search' }]);
  await agent.setSourceServers({ linear: {}, notion: {} }, {});
  claude.fake.script({ tools: [call('mcp__notion__search', { query: 'x' })] }, { text: 'Found.' });
  await runTurn(agent, 'Search');
  expect(callTool).toHaveBeenCalledWith('mcp__notion__search', { query: 'x' });
  tools.delete('notion');
  await agent.setSourceServers({ linear: {} }, {});
});

it('introduces the sources again to a model whose memory was cleared', async () => {
  await runTurn(agent, '/clear');
  claude.fake.script({ text: 'Linear.' });
  await runTurn(agent, 'Where are the issues?');
  // The list of sources is looked for among the messages, not in the system prompt, as it is the
  // messages that /clear takes away.
  expect(JSON.stringify(claude.fake.requests.at(-1)?.body.messages)).toContain('- linear:');
});

it('switches on the source of a refused call and says so', async () => {
  agent.onSourceActivationRequest = vi.fn(async () => true);
  const search = call('mcp__notion__search');
  // The same call stands twice in one batch. Both results must be marked as activated, yet the
  // source is announced once.
  claude.fake.script({ tools: [search, search] }, { text: 'Please send it again.' });
  const events = await runTurn(agent, 'Search notion');
  expect(ofType(events, 'tool_result').map(({ setback }) => setback)).toEqual(['activated', 'activated']);
  const activated = ofType(events, 'source_activated');
  expect(agent.onSourceActivationRequest).toHaveBeenCalledWith('notion');
  // The event carries the user's own words, so that a receiver has what it needs to send the
  // message again.
  expect(activated).toEqual([{ type: 'source_activated', sourceSlug: 'notion', originalMessage: 'Search notion' }]);
});

it('ends a turn that activated a source after all results of the batch and before the next answer', async () => {
  // The activating call returns at once and the other after 50 ms. Ending the turn as soon as the
  // restart is asked for would lose "B", which is the mistake this order brings to light.
  callTool.mockImplementation(async (_name, { activates }) => {
    if (activates) agent.setPendingSourceActivationRestart({ sourceSlug: 'notion', userMessage: 'Use notion' });
    else await new Promise((resolve) => setTimeout(resolve, 50));
    return { content: activates ? 'A' : 'B', isError: false };
  });
  claude.fake.script(
    { tools: [call('mcp__linear__list_issues', { activates: true }), call('mcp__linear__list_issues')] },
    { text: 'This must not be seen' },
  );
  const events = await runTurn(agent, 'Use notion');
  expect(ofType(events, 'tool_result').map(({ result }) => result)).toEqual(['A', 'B']);
  // The activation is the very last event, so no "complete" comes after it.
  expect(events.at(-1)).toEqual({ type: 'source_activated', sourceSlug: 'notion', originalMessage: 'Use notion' });
  expect(JSON.stringify(events)).not.toContain('must not');
});
