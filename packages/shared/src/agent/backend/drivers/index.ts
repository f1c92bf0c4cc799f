import type { AgentProvider } from '../capabilities.ts';
import { anthropicDriver } from './anthropic.ts';
import type { BackendDriver } from './types.ts';

export type * from './types.ts';

export const DRIVER_REGISTRY: Readonly<Partial<Record<AgentProvider, BackendDriver>>> = {
  anthropic: anthropicDriver,
};
