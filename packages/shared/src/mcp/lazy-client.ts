import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';

export interface PoolClient {
  listTools(): Promise<Tool[]>;
  callTool(name: string, args: Record<string, unknown>): Promise<CallToolResult>;
  close(): Promise<void>;
}

/** Every session has a pool, but only one with sources needs the protocol's library. Closed is closed for good. */
export function lazyClient(load: () => Promise<PoolClient>): PoolClient {
  const loading = load();
  let isClosed = false;
  async function use<T>(request: (client: PoolClient) => Promise<T>): Promise<T> {
    const client = await loading;
    if (isClosed) throw new Error('Connection closed');
    return request(client);
  }
  return {
    listTools: () => use((client) => client.listTools()),
    callTool: (name, args) => use((client) => client.callTool(name, args)),
    async close() {
      isClosed = true;
      await (await loading).close();
    },
  };
}
