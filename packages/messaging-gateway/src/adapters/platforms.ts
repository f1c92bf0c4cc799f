import type { LarkCredentials, PlatformId, SlackCredentials } from '@velto/shared/protocol/messaging';
import type { BotModule, ForumAdapter, LinkedDeviceAdapter } from './contract.ts';

interface PlatformModules {
  telegram: BotModule<string, ForumAdapter>;
  whatsapp: { createAdapter(): LinkedDeviceAdapter };
  lark: BotModule<LarkCredentials>;
  discord: BotModule<string>;
  slack: BotModule<SlackCredentials>;
}

export type PlatformLoaders = { [P in PlatformId]: () => Promise<PlatformModules[P]> };

/** The only way into an adapter's folder: a platform's library costs up to 60 MB, so it is loaded on first use. */
export const PLATFORM_LOADERS: PlatformLoaders = {
  telegram: () => import('./telegram/index.ts'),
  whatsapp: () => import('./whatsapp/index.ts'),
  lark: () => import('./lark/index.ts'),
  discord: () => import('./discord/index.ts'),
  slack: () => import('./slack/index.ts'),
};
