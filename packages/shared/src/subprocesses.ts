/**
 * Our own programs that run in a process of their own, each with its first file from the project's root. A release
 * keeps the project's layout, so these paths hold there too; packaging fails when one of them is missing from it.
 */
export const SUBPROCESSES = {
  'bridge-mcp-server': 'packages/bridge-mcp-server/src/index.ts',
  'messaging-whatsapp-worker': 'packages/messaging-whatsapp-worker/src/index.ts',
  'pi-agent-server': 'packages/pi-agent-server/src/index.js',
} as const;

export type SubprocessName = keyof typeof SUBPROCESSES;
