import type { AgentProvider } from '../capabilities.ts';
import { anthropicDriver } from './anthropic.ts';
import { cursorDriver } from './cursor.ts';
import { piDriver } from './pi.ts';
import type { BackendDriver } from './types.ts';

export type * from './types.ts';

export const DRIVER_REGISTRY: Readonly<Record<AgentProvider, BackendDriver>> = {
  anthropic: anthropicDriver,
  pi: piDriver,
  cursor: cursorDriver,
};
