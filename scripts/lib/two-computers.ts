/*
 * Starts two servers, each with a home of its own, and has both create a workspace on the same
 * temporary folder, so that a callback can act on it from either side. Each is asked through a
 * client bound to its workspace. Whether the callback returns or throws, the servers stop first
 * and the folder is removed last.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { canContain, seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';

export interface Computer {
  name: string;
  /** Everything that is asked is asked about the workspace that both have. */
  workspaceId: string;
  client: WsRpcClient;
  ask: <T = unknown>(channel: string, ...args: unknown[]) => Promise<T>;
}

interface RunningComputer extends Computer {
  close(): Promise<void>;
}

/** Two servers that have nothing in common but one folder: not the home, and not the list of processes. */
export async function withTwoComputers<T>(
  work: (one: Computer, two: Computer) => Promise<T>,
  modelUrl?: string,
): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'velto-shared-'));
  const computers: RunningComputer[] = [];
  try {
    // Each is kept as soon as it runs, so that the first is still closed when the second fails to
    // start.
    for (const name of ['one', 'two']) computers.push(await startComputer(name, folder, modelUrl));
    return await work(computers[0]!, computers[1]!);
  } finally {
    for (const computer of computers) await computer.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

async function startComputer(name: string, folder: string, modelUrl?: string): Promise<RunningComputer> {
  const home = makeTestHome();
  if (modelUrl) await seedConnection(home, modelUrl);
  const server = await startTestServer(home, {}, canContain());
  // The id is known only once the workspace exists, so one connection creates it and another is
  // then bound to it.
  const lobby = await server.connect();
  const { id: workspaceId } = (await lobby.invoke('workspaces:create', folder, 'Shared')) as { id: string };
  lobby.destroy();
  const client = await server.connect(workspaceId);
  return {
    name,
    workspaceId,
    client,
    // Puts the workspace's id first: ask('x', 1) invokes 'x' with the id and 1.
    ask: <T>(channel: string, ...args: unknown[]) => client.invoke(channel, workspaceId, ...args) as Promise<T>,
    async close() {
      client.destroy();
      await server.stop();
      home.dispose();
    },
  };
}
