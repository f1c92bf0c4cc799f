import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

type AnyHandler = (...request: unknown[]) => unknown;

/**
 * Windows come back before a restarted server knows its sessions. Every channel waits alike, or a stop would overtake
 * the message that it is meant for. When the start failed they are answered from what is there: an empty window would
 * say less.
 */
export function behindStartGate(server: RpcServer, deps: HandlerDeps): Pick<RpcServer, 'handle' | 'push'> {
  return {
    push: server.push.bind(server),
    handle(channel, handler) {
      const gated: AnyHandler = async (...request) => {
        await deps.sessionManager
          .waitForInit()
          .catch((error: unknown) =>
            deps.platform.logger.error(`${channel} continuing after initialization failure:`, error),
          );
        return (handler as AnyHandler)(...request);
      };
      server.handle(channel, gated as typeof handler);
    },
  };
}
