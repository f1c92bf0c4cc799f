import type { RequestListener } from 'node:http';
import { createTriggerHttpHandler, type TriggerHttpHandlerOptions } from './http-route.ts';
import { ExternalSubscriptionManager } from './subscription-manager.ts';

type Engine = NonNullable<ReturnType<TriggerHttpHandlerOptions['getSessionManager']>> & {
  setExternalSubscriptions(subscriptions: ExternalSubscriptionManager): void;
};

interface TriggerHost {
  httpHandler: RequestListener;
  /** Lets deliveries and subscriptions reach the engine, and answers it. */
  connect<Manager extends Engine>(manager: Manager): Manager;
}

/** Whether only programs of this machine reach a server that listens on `host`. */
export const isLoopbackHost = (host: string): boolean => /^(?:127\.[\d.]+|localhost|::1)$/i.test(host);

/** What a server that listens on `host` needs for triggers. It is made before the session engine is. */
export function createTriggerHost(host: string): TriggerHost {
  let sessionManager: Engine | undefined;
  const getSessionManager = () => sessionManager;
  return {
    httpHandler: createTriggerHttpHandler({ getSessionManager, requireSignature: isLoopbackHost(host) }),
    connect(manager) {
      sessionManager = manager;
      manager.setExternalSubscriptions(new ExternalSubscriptionManager({ getSessionManager }));
      return manager;
    },
  };
}
