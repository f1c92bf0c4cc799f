import type { RECONNECTED_CHANNEL, RpcChannel } from '@velto/shared/protocol/channels';
import type { NotByPagesContract } from '@velto/shared/protocol/contract/not-by-pages';
import { application } from './application.ts';
import { automation } from './automation.ts';
import { canvas } from './canvas.ts';
import { files } from './files.ts';
import { messaging } from './messaging.ts';
import { onboarding } from './onboarding.ts';
import { organising } from './organising.ts';
import { sessions } from './sessions.ts';
import { settings } from './settings.ts';
import { switches } from './switches.ts';
import { tools } from './tools.ts';
import { workspaces } from './workspaces.ts';

/** Every operation a page can ask of its servers. `ClientApi` is derived from it. */
export const CHANNEL_MAP = {
  ...sessions,
  ...files,
  ...workspaces,
  ...onboarding,
  ...settings,
  ...switches,
  ...application,
  ...tools,
  ...organising,
  ...automation,
  ...canvas,
  ...messaging,
};

type Reached = (typeof CHANNEL_MAP)[keyof typeof CHANNEL_MAP]['channel'] | keyof NotByPagesContract;
type None<Channel extends never> = Channel;

/**
 * Neither line compiles while it names a channel: of the first kind has no method here and no row in
 * `NotByPagesContract`, the second is missing from `RPC_CHANNELS`.
 */
export type Unreached = None<Exclude<RpcChannel, Reached>>;
export type Unnamed = None<Exclude<Reached, RpcChannel | typeof RECONNECTED_CHANNEL>>;
