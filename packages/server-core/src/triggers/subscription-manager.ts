/*
 * Matches the running subscribers of a workspace with the triggers its file asks for. `start`
 * destroys subscribers whose connection settings no longer occur in the file, then creates the
 * missing ones, so calling it again brings in an edit. `stop` destroys a workspace's subscribers
 * and forgets their map. `start` holds on to that map and compares it by identity to notice a stop
 * that came while it was waiting.
 */
import { isDeepStrictEqual } from 'node:util';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import type { TriggerConfig } from '@velto/shared/protocol/automations';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import type { ExternalSubscriptionManagerOptions } from './subscribers/create.ts';
import type { Subscriber, SubscriptionStatus } from './subscribers/subscriber.ts';
import { readTriggers } from './triggers-file.ts';

/** Keeps a connection for each trigger that reaches outwards: polls, event streams and sockets. */
export class ExternalSubscriptionManager {
  readonly #options: ExternalSubscriptionManagerOptions;
  readonly #workspaces = new Map<string, Map<string, Subscriber>>();
  readonly #inTurn = createKeyedMutex();

  constructor(options: ExternalSubscriptionManagerOptions) {
    this.#options = options;
  }

  /** Brings the connections in line with the workspace's file. Does not wait for the services to answer. */
  start(workspaceId: string): Promise<void> {
    const running = this.#workspaces.get(workspaceId) ?? new Map<string, Subscriber>();
    this.#workspaces.set(workspaceId, running);
    return this.#inTurn(workspaceId, async () => {
      const wanted = findWanted(workspaceId);
      for (const [id, subscriber] of running) {
        const connection = connectionOf(subscriber.trigger);
        // A new interval, say 60 turned to 30, leaves no equal entry, so the subscriber goes here
        // and is made afresh below. A new name leaves it running.
        if (wanted.some((trigger) => isDeepStrictEqual(connectionOf(trigger), connection))) continue;
        subscriber.destroy();
        running.delete(id);
      }
      const missing = wanted.filter(({ id }) => !running.has(id));
      if (missing.length === 0) return;
      const { createSubscriber } = await import('./subscribers/create.ts');
      // The import yields, so `stop` may have removed the map by now. Subscribers added to it
      // after that would be out of reach of any later `stop`.
      if (this.#workspaces.get(workspaceId) !== running) return;
      for (const trigger of missing) {
        const subscriber = createSubscriber(workspaceId, trigger, this.#options);
        if (subscriber) running.set(trigger.id, subscriber);
        subscriber?.initialize();
      }
    });
  }

  stop(workspaceId: string): void {
    for (const subscriber of this.#workspaces.get(workspaceId)?.values() ?? []) subscriber.destroy();
    this.#workspaces.delete(workspaceId);
  }

  disposeAll(): void {
    // `stop` deletes from the map during this loop, which a Map iterator allows.
    for (const workspaceId of this.#workspaces.keys()) this.stop(workspaceId);
  }

  getStatuses(workspaceId: string): SubscriptionStatus[] {
    return [...(this.#workspaces.get(workspaceId)?.values() ?? [])].map((subscriber) => subscriber.getStatus());
  }
}

/** All else is read at each delivery. A poll that began anew for it would hand on its last answer again. */
const connectionOf = ({ id, transport, url, intervalSeconds }: TriggerConfig) => [id, transport, url, intervalSeconds];

/**
 * An unknown workspace wants nothing, so `start` then destroys whatever runs for it.
 */
function findWanted(workspaceId: string): TriggerConfig[] {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  const triggers = workspace ? readTriggers(workspace) : [];
  return triggers.filter(({ enabled, transport }) => enabled && transport !== 'webhook');
}
