import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { expect, it } from 'vitest';
import type { RpcServer } from '../transport/types.ts';
import { registerCoreRpcHandlers, type HandlerDeps, type ServerHandlerContext } from './index.ts';

/** What the modules of this folder say that they serve. */
async function readDeclaredChannels(): Promise<string[]> {
  const files = readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' });
  const modules = files.filter((file) => file.endsWith('.ts') && !/\.test\.ts$|-fixture\.ts$/.test(file));
  const declared = modules.map(async (file) => {
    const exported = (await import(join(import.meta.dirname, file))) as Record<string, string[]>;
    return Object.entries(exported).flatMap(([name, value]) => (name.endsWith('HANDLED_CHANNELS') ? value : []));
  });
  return (await Promise.all(declared)).flat();
}

it('serves every channel that a group declares, and each once', async () => {
  const served: string[] = [];
  const server = { handle: (channel: string) => void served.push(channel), push() {} } as unknown as RpcServer;
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  registerCoreRpcHandlers(server, anything as HandlerDeps, anything as ServerHandlerContext);
  const declared = [...(await readDeclaredChannels()), ...Object.values(RPC_CHANNELS.transfer)];
  expect(served.toSorted()).toEqual(declared.toSorted());
});
