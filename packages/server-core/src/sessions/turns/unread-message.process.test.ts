import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { expect, test, vi } from 'vitest';
import { startServerWithAgents } from './agents-fixture.ts';

const C = RPC_CHANNELS.sessions;

test.each([
  ['anthropic', 'Bash'],
  ['openai', 'bash'],
] as const)('a message that came before a long call is not lost with it: %s', async (protocol, shell) => {
  const file = (name: string) => join(app.home.path, name);
  const app = await startServerWithAgents(protocol, ({ body }) => {
    const said = JSON.stringify(body.messages);
    const [, name] = /Work on (\w+)/.exec(said) ?? [];
    if (!name || said.includes('Cranes')) return { text: `Cranes: ${said.split('Cranes').length - 1}` };
    return { tools: [{ name: shell, input: { command: `touch ${file(name)}; sleep 90` } }] };
  });
  const beginCall = async (name: string) => {
    const { id } = await app.call<Session>(C.CREATE, app.workspaceId, { name: 'Named', permissionMode: 'ask' });
    await app.call(C.SEND_MESSAGE, id, `Work on ${name}`);
    const { request } = await app.heard(id, 'permission_request');
    await app.call(C.SEND_MESSAGE, id, 'Cranes');
    await app.call(C.RESPOND_TO_PERMISSION, id, request.requestId, true, false);
    await vi.waitFor(() => expect(existsSync(file(name))).toBe(true));
    return id;
  };

  const stopped = await beginCall('one');
  await app.call(C.CANCEL, stopped, false);
  expect((await app.heard(stopped, 'interrupted')).queuedMessages).toEqual(['Cranes']);

  const killed = await beginCall('two');
  await app.restart('kill');
  const read = async () => (await app.call<Session>(C.GET_MESSAGES, killed)).messages;
  await vi.waitFor(async () => expect((await read()).at(-1)?.content).toBe('Cranes: 1'));
});
