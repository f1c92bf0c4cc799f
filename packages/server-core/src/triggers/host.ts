import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { attempt } from '@velto/core/attempt';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { ExternalEventSink } from './delivery.ts';
import type { HttpAnswer } from './receive.ts';
import { ExternalSubscriptionManager } from './subscription-manager.ts';

const ROUTE = /^\/api\/triggers\/([^/?]+)\/([^/?]+)\/?(?:\?|$)/;
const NOT_FOUND: HttpAnswer = [404, 'not found'];

interface TriggerHttpHandlerOptions {
  getSessionManager(): (ExternalEventSink & { waitForInit(): Promise<void> }) | undefined;
  /** For a listener on the loopback address, which every web page open on the machine can reach. */
  requireSignature?: boolean;
  /** Gets the requests for other paths. */
  next?: RequestListener;
}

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

/** `POST /api/triggers/<workspace>/<trigger>` */
export function createTriggerHttpHandler(options: TriggerHttpHandlerOptions): RequestListener {
  return (request, response) => {
    const [, ...segments] = ROUTE.exec(request.url ?? '') ?? [];
    if (segments.length === 0 && options.next) return options.next(request, response);
    void handleDelivery(request, segments, options).then((answer) => send(response, answer));
  };
}

async function handleDelivery(
  request: IncomingMessage,
  segments: string[],
  { getSessionManager, requireSignature }: TriggerHttpHandlerOptions,
): Promise<HttpAnswer> {
  const [workspaceId, triggerId] = segments.map(decodeSegment);
  if (!workspaceId || !triggerId || request.method !== 'POST') return NOT_FOUND;
  const sessionManager = getSessionManager();
  if (!sessionManager) return [503, 'starting'];
  try {
    // Before that the delivery would be called accepted, and reach no automation.
    await sessionManager.waitForInit();
    const { receiveDelivery } = await import('./receive.ts');
    // Any page that the user opens can post to this server too, and its browser says that it does.
    const isFromPage = request.headers.origin !== undefined || request.headers['sec-fetch-site'] !== undefined;
    return await receiveDelivery(request, {
      sessionManager,
      workspaceId,
      triggerId,
      requireSignature: requireSignature || isFromPage,
    });
  } catch (error) {
    sessionLogger().error('Trigger delivery failed', { workspaceId, triggerId }, error);
    return [500, 'error'];
  }
}

function decodeSegment(segment: string): string | undefined {
  return attempt(() => decodeURIComponent(segment));
}

function send(response: ServerResponse, [status, text]: HttpAnswer): void {
  // Otherwise an endless upload would be read to its end.
  if (status === 413) response.setHeader('Connection', 'close');
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text);
}
