import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createNodeClient } from '@velto/server-core/transport/node-client';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { TestHome } from './test-home.ts';

const ROOT = join(import.meta.dirname, '../../..');
const TOKEN = 'test-token-0123456789abcdef';
/** A busy machine may take a minute for what takes a second. */
const START_MS = 120_000;

export interface TestServer {
  url: string;
  token: string;
  pid: number;
  /** Everything the server has written so far. */
  output(): string;
  connect(workspaceId?: string): Promise<WsRpcClient>;
  /** Ends it as a crash would, and waits until it is gone. */
  kill(): Promise<void>;
  /** Ends it as a user would. */
  stop(): Promise<void>;
}

/** In a container, neither side sees the other's processes. */
const CONTAINER = ['unshare', '--pid', '--fork', '--kill-child', '--mount-proc'];

export const canContain = (): boolean => spawnSync(CONTAINER[0]!, [...CONTAINER.slice(1), 'true']).status === 0;

function runScript(script: string, args: string[], env: Record<string, string>, within: string[] = []): ChildProcess {
  const [program, ...rest] = [...within, process.execPath, join(ROOT, script), ...args] as [string, ...string[]];
  return spawn(program, rest, { cwd: ROOT, env, stdio: ['ignore', 'pipe', 'pipe'] });
}

/** Gives the home a connection to a fake model, as if the user had entered a key. */
export async function seedConnection(
  home: TestHome,
  modelUrl: string,
  protocol: 'anthropic' | 'openai' = 'anthropic',
): Promise<void> {
  const child = runScript('packages/test-kit/src/seed-connection.ts', [modelUrl, protocol], home.env);
  let output = '';
  child.stderr?.on('data', (chunk) => (output += chunk));
  const [code] = await once(child, 'exit');
  if (code !== 0) throw new Error(`The connection could not be saved: ${output}`);
}

/** Runs the headless server as a process of its own in the given home. One in a container can only be killed. */
export async function startTestServer(
  home: TestHome,
  env: Record<string, string> = {},
  isContained = false,
): Promise<TestServer> {
  const settings = { ...home.env, VELTO_SERVER_TOKEN: TOKEN, VELTO_RPC_PORT: '0', ...env };
  const child = runScript('packages/server-core/src/main.js', [], settings, isContained ? CONTAINER : []);
  const exited = once(child, 'exit');
  let output = '';
  const url = await new Promise<string>((resolve, reject) => {
    const fail = (reason: string) => reject(new Error(`The server ${reason}: ${output}`));
    const timer = setTimeout(() => fail('did not start in time'), START_MS);
    void exited.then(() => fail('ended'));
    const read = (chunk: Buffer) => {
      output += chunk;
      const address = /listening on (wss?:\/\/\S+)/.exec(output)?.[1];
      if (!address) return;
      clearTimeout(timer);
      resolve(address);
    };
    child.stdout?.on('data', read);
    child.stderr?.on('data', read);
  });

  const end = async (signal: NodeJS.Signals) => {
    child.kill(signal);
    await exited;
  };
  return {
    url,
    token: TOKEN,
    pid: child.pid!,
    output: () => output,
    async connect(workspaceId) {
      const client = createNodeClient(url, { token: TOKEN, workspaceId, connectTimeout: START_MS });
      client.connect();
      await client.ensureConnected('sessions:get');
      return client;
    },
    kill: () => end('SIGKILL'),
    stop: () => end(isContained ? 'SIGKILL' : 'SIGTERM'),
  };
}
