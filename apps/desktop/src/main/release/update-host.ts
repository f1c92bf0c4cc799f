import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getAppVersion } from '@velto/shared/version';
import { installedVersions, RELEASE } from './index.ts';
import { UpdateService } from '../services/updates.ts';
import type { Shell } from '../shell/types.ts';

/** The updates of the release that runs, told to all windows. */
export function createUpdateService(shell: Pick<Shell, 'relaunch'>, push: RpcServer['push']): UpdateService {
  return new UpdateService({
    currentVersion: RELEASE?.version ?? getAppVersion(),
    feed: RELEASE?.feed,
    versions: installedVersions,
    onChange: (info) => push(RPC_CHANNELS.update.AVAILABLE, { to: 'all' }, info),
    onProgress: (percent) => push(RPC_CHANNELS.update.DOWNLOAD_PROGRESS, { to: 'all' }, percent),
    restart: () => shell.relaunch(),
  });
}
