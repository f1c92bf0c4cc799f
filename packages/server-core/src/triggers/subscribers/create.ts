/*
 * Chooses the kind of subscriber for a trigger and ties it to the delivery code. A received frame
 * goes to deliverExternalEvent under the trigger's own transport, and what that returns is
 * ignored, so a refused frame doesn't disturb the connection. The subscriber comes back idle and
 * connects once initialize is called.
 */
import type { TriggerConfig } from '@velto/shared/protocol/automations';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { deliverExternalEvent, type ExternalEventSink } from '../delivery.ts';
import { readSecretToSend } from '../secrets.ts';
import { PollSubscriber } from './poll-subscriber.ts';
import { SseSubscriber } from './sse-subscriber.ts';
import type { Subscriber, SubscriberDeps, SubscriptionStatus } from './subscriber.ts';
import { WsSubscriber } from './ws-subscriber.ts';

export interface ExternalSubscriptionManagerOptions {
  getSessionManager: () => ExternalEventSink | undefined;
  onStatus?: (workspaceId: string, status: SubscriptionStatus) => void;
}

export function createSubscriber(
  workspaceId: string,
  trigger: TriggerConfig,
  { getSessionManager, onStatus }: ExternalSubscriptionManagerOptions,
): Subscriber | undefined {
  const { id: triggerId, transport, url = '' } = trigger;
  const deps: SubscriberDeps = {
    trigger,
    getSecret: () => readSecretToSend(workspaceId, trigger),
    onStatus: (status) => onStatus?.(workspaceId, status),
    async onFrame({ body: rawBody, deliveryId }) {
      // Asked anew for each frame; while there is no engine, frames are dropped without a word.
      const sessionManager = getSessionManager();
      if (!sessionManager) return;
      // The delivery code looks at this header first, so a stream's event id takes part in the
      // check for repeats.
      const headers = new Map(deliveryId ? [['x-delivery-id', deliveryId]] : []);
      await deliverExternalEvent({ sessionManager, workspaceId, triggerId, transport, headers, rawBody });
    },
  };
  // Polling is decided first, since an http url would otherwise be taken for a stream.
  if (transport === 'poll') return new PollSubscriber(deps);
  if (/^wss?:\/\//i.test(url)) return new WsSubscriber(deps);
  if (/^https?:\/\//i.test(url)) return new SseSubscriber(deps);
  sessionLogger().warn('Ignoring a subscription whose url is not a socket or a stream', { workspaceId, triggerId });
  return undefined;
}
