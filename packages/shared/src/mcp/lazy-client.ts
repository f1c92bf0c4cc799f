import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';

export interface PoolClient {
  /** Than it had when they were listed. */
  readonly hasOtherTools?: boolean;
  listTools(): Promise<Tool[]>;
  callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<CallToolResult>;
  /** Gives up what is costly to keep; the next call gets it back. */
  rest?(): Promise<void>;
  close(): Promise<void>;
}

/** Every session has a pool, but only one with sources needs the protocol's library. Closed is closed for good. */
export function lazyClient(load: () => Promise<PoolClient>): PoolClient {
  let loaded: PoolClient | undefined;
  const loading = load().then((client) => (loaded = client));
  let isClosed = false;
  async function use<T>(request: (client: PoolClient) => Promise<T>): Promise<T> {
    const client = await loading;
    if (isClosed) throw new Error('Connection closed');
    return request(client);
  }
  return {
    get hasOtherTools() {
      return loaded?.hasOtherTools;
    },
    listTools: () => use((client) => client.listTools()),
    callTool: (name, args, signal) => use((client) => client.callTool(name, args, signal)),
    rest: () => use(async (client) => client.rest?.()),
    async close() {
      isClosed = true;
      await (await loading).close();
    },
  };
}
