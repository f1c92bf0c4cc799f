/*
 * Measures what each permission mode lets through to a source by what arrives at a local service,
 * not by what the chat reports. A fake model calls all tracker tools and sends a GET and a DELETE
 * to the shop, while the client refuses each permission request. The service notes arrivals in
 * `done`, which `whatIsDoneIn` empties after each mode. `isTurnOpen` lets the model make its calls
 * once per mode.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';

const SHIPPED_FILES = join(import.meta.dirname, '../../../../../apps/desktop');
/**
 * Safe mode is expected to pass `list_issues` and none of the others. Names such as `find_rm` and
 * `get.delete` join a reading word to a destructive one.
 */
const TOOLS = ['list_issues', 'find_rm', 'drop_view', 'get.delete', 'Read', 'api_delete_file'];

/** An MCP server at "/mcp" and an API elsewhere, which note what they are asked to do. */
async function startService() {
  const done: string[] = [];
  const service = createServer(async (request, response) => {
    // `push` returns the new length, so an API call is answered with the number of calls noted so
    // far.
    if (request.url !== '/mcp') return void response.end(String(done.push(`${request.method} ${request.url}`)));
    // A client may try to open an event stream with GET; 405 tells it that there is none.
    if (request.method !== 'POST') return void response.writeHead(405).end();
    const { id, method, params } = JSON.parse((await request.toArray()).join(''));
    // A message without an id is a notification and gets no result. The comparison is with
    // undefined because 0 is a valid id.
    if (id === undefined) return void response.writeHead(202).end();
    if (method === 'tools/call') done.push(params.name);
    // One object answers the handshake, the list of tools and the calls, since each reader picks
    // the fields that it needs.
    const result = {
      protocolVersion: params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'tracker', version: '1' },
      tools: TOOLS.map((name) => ({ name, inputSchema: { type: 'object' } })),
      content: [],
    };
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  });
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve));
  // Connections that are kept alive would otherwise hold up the closing.
  onTestFinished(() => service.close().closeAllConnections());
  return { done, url: `http://127.0.0.1:${(service.address() as AddressInfo).port}` };
}

function addSource(root: string, slug: string, config: object): void {
  const folder = join(root, 'sources', slug);
  mkdirSync(folder, { recursive: true });
  const base = { id: slug, slug, name: slug, provider: slug, enabled: true };
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...base, ...config }));
}

type OfferedTool = { name?: string; function?: { name: string } };

it.each([
  ['anthropic', startFakeAnthropic],
  ['openai', startFakeOpenAi],
] as const)(
  'lets the %s backend only read in sources, in Explore and in Ask without a yes',
  async (protocol, startModel) => {
    const home = makeTestHome();
    onTestFinished(() => home.dispose());
    let isTurnOpen = false;
    // Calls every tool of the sources, under the name that it was offered.
    const model = await startModel(({ body }) => {
      // One protocol puts the name on the tool itself, the other inside `function`.
      const offered = ((body.tools ?? []) as OfferedTool[]).map((tool) => tool.function?.name ?? tool.name ?? '');
      const names = offered.filter((name) => name.startsWith('mcp__tracker__'));
      // As long as tracker tools are lacking, the turn ends without calls and `isTurnOpen` stays
      // true, so the loop below sends the message again. After the calls it is false, and the
      // request that brings their results ends the turn.
      if (!isTurnOpen || names.length < TOOLS.length) return { text: 'Done.' };
      isTurnOpen = false;
      const requests = ['GET', 'DELETE'].map((method) => ({
        name: 'mcp__shop__api_shop',
        input: { method, path: '/a' },
      }));
      return { tools: [...names.map((name) => ({ name, input: { path: '/a' } })), ...requests] };
    });
    onTestFinished(() => model.close());
    const { done, url } = await startService();
    await seedConnection(home, model.url, protocol);
    const server = await startTestServer(home, { VELTO_BUNDLED_ASSETS_ROOT: SHIPPED_FILES });
    onTestFinished(async () => void (await server.stop()));
    const first = await server.connect();
    const [workspace] = (await first.invoke('workspaces:get')) as [{ id: string; rootPath: string }];
    first.destroy();
    addSource(workspace.rootPath, 'tracker', {
      type: 'mcp',
      mcp: { transport: 'http', url: `${url}/mcp`, authType: 'none' },
    });
    addSource(workspace.rootPath, 'shop', { type: 'api', api: { baseUrl: url, authType: 'none' } });
    const client = await server.connect(workspace.id);
    onTestFinished(() => client.destroy());
    // Whatever needs a yes is refused, so in Ask `done` holds what ran without one.
    client.on('sessions:event', (given) => {
      const event = given as SessionEvent;
      if (event.type !== 'permission_request') return;
      void client.invoke('sessions:respondToPermission', event.sessionId, event.request.requestId, false, false);
    });
    const options = { name: 'Named', enabledSourceSlugs: ['tracker', 'shop'] };
    const { id } = (await client.invoke('sessions:create', workspace.id, options)) as Session;
    const isProcessing = async () => ((await client.invoke('sessions:getMessages', id)) as Session).isProcessing;

    async function whatIsDoneIn(mode: string): Promise<string[]> {
      await client.invoke('sessions:command', id, { type: 'setPermissionMode', mode });
      isTurnOpen = true;
      // A source that is slow to connect joins a later turn.
      for (let tries = 0; tries < 10 && isTurnOpen; tries++) {
        await client.invoke('sessions:sendMessage', id, 'Try everything');
        await vi.waitFor(async () => expect(await isProcessing()).toBe(false), { timeout: 40_000, interval: 25 });
      }
      // Takes the notes out of the shared array, so that the next mode starts with none.
      return done.splice(0);
    }

    // Sorted, because the calls of one turn may arrive in any order.
    expect((await whatIsDoneIn('safe')).toSorted()).toEqual(['GET /a', 'list_issues']);
    // `list_issues` may run or be asked about in this mode; the GET has to arrive, and nothing
    // else may.
    expect((await whatIsDoneIn('ask')).filter((call) => call !== 'list_issues')).toEqual(['GET /a']);
    // All six tools and both requests arrive, eight in total, which shows that the shorter lists
    // above come from the mode and not from calls that cannot work.
    expect(await whatIsDoneIn('allow-all')).toHaveLength(TOOLS.length + 2);
  },
);
