/*
 * Builds the messaging registry and the handle through which the host application drives it.
 * Events flow both ways: what the registry publishes goes to a publisher that is set later, and
 * what the engine publishes passes through a wrapped sink that also hands some channels to the
 * registry. Errors thrown while the chats are served or a workspace is started are logged here and
 * go no further.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { FlowRunUpdateDto } from '@velto/shared/protocol/flows';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { messageOf } from '@velto/shared/utils/message-of';
import { PLATFORM_LOADERS } from './adapters/platforms.ts';
import { createMessagingLogger } from './logger.ts';
import type { MessagingRegistryOptions, Publish } from './registry/options.ts';
import { MessagingGatewayRegistry } from './registry/registry.ts';

/**
 * The publisher is left out because it comes through `setPublisher`; a logger and platforms are
 * filled in when not given.
 */
export type MessagingBootstrapOptions = Omit<MessagingRegistryOptions, 'publishEvent' | 'logger' | 'platforms'> &
  Partial<Pick<MessagingRegistryOptions, 'logger' | 'platforms'>>;

export interface MessagingBootstrapHandle {
  registry: MessagingGatewayRegistry;
  /** What is pushed before the publisher is set is lost. */
  setPublisher(publish: Publish): void;
  /** Gives a sink for the session engine that serves the chats too. */
  wrapSink<Target extends { to: string; workspaceId?: string }>(base: Publish<Target>): Publish<Target>;
  /** Starts their connections and waits for none. */
  initializeWorkspaces(workspaceIds: string[]): void;
  dispose(): Promise<void>;
}

type Hear = (registry: MessagingGatewayRegistry, workspaceId: string, args: readonly unknown[]) => void;

/** Of what windows are told, by its channel, what the chats hear, too. */
const HEARD: Partial<Record<string, Hear>> = {
  // The casts check nothing: each entry relies on the order in which its channel's arguments are
  // published. Here the event comes first, while for the runs below the first argument is skipped.
  [RPC_CHANNELS.sessions.EVENT]: (registry, workspaceId, [event]) =>
    registry.onSessionEvent(workspaceId, event as SessionEvent),
  [RPC_CHANNELS.tasks.RUN_UPDATED]: (registry, workspaceId, [, run]) =>
    registry.runsOf(workspaceId)?.onTaskRun(run as TaskRunSnapshotDto),
  [RPC_CHANNELS.flows.RUN_UPDATED]: (registry, workspaceId, [, update]) =>
    registry.runsOf(workspaceId)?.onFlowRun((update as FlowRunUpdateDto).snapshot),
};

export function createMessagingBootstrap(options: MessagingBootstrapOptions): MessagingBootstrapHandle {
  const { logger = createMessagingLogger(console), platforms = PLATFORM_LOADERS } = options;
  let publish: Publish | undefined;
  const registry = new MessagingGatewayRegistry({
    ...options,
    platforms,
    logger: logger.child({ component: 'registry' }),
    // Reads the variable at each call, so a publisher set after the registry was built still takes
    // effect.
    publishEvent: (channel, target, ...args) => publish?.(channel, target, ...args),
  });

  /** Messaging holds up neither the engine nor the next workspace. */
  function contain(event: string, workspaceId: string, work: () => void): void {
    // Catches only what is thrown synchronously; a promise that `work` starts and that fails later
    // isn't seen here.
    try {
      work();
    } catch (error) {
      logger.error('messaging failed', { event, workspaceId, error: messageOf(error) });
    }
  }

  return {
    registry,
    setPublisher: (publisher) => void (publish = publisher),
    wrapSink:
      (base) =>
      (channel, target, ...args) => {
        // The base sink goes first and outside `contain`, so its own errors still reach the
        // caller, and the chats then hear nothing of that event.
        base(channel, target, ...args);
        const { workspaceId } = target;
        if (!workspaceId) return;
        const hear = HEARD[channel];
        if (hear) contain('event_failed', workspaceId, () => hear(registry, workspaceId, args));
      },
    initializeWorkspaces(workspaceIds) {
      // Contained one by one: if the first of two workspaces throws, the second is still started.
      for (const id of workspaceIds) contain('workspace_init_failed', id, () => registry.initializeWorkspace(id));
    },
    dispose: () => registry.stopAll(),
  };
}
