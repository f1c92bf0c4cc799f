import { PriceList } from '@velto/shared/air/pricing/index';
import type { Workspace } from '@velto/shared/config/types';
import type { SessionEvents } from '../sessions/events.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { ActiveNodes } from './active-nodes.ts';
import { Assistant } from './assistant.ts';
import { Canvases } from './canvases.ts';
import type { AirHost } from './host.ts';
import { BlockRuns } from './runs/block-runs.ts';
import { ChatSessions } from './runs/chat-sessions.ts';
import { SWEEP_INTERVAL_MS, sweepSessions } from './session-sweep.ts';

/** The canvases of all workspaces, and what runs on them. It reads nothing and starts nothing until it is asked. */
export class AirEngine {
  readonly host: AirHost;
  readonly push: SessionEvents['push'];
  readonly prices = new PriceList();
  readonly activeNodes = new ActiveNodes((nodes) => this.push('air:activeNodesChanged', null, nodes));
  readonly canvases: Canvases = new Canvases(this);
  readonly runs: BlockRuns = new BlockRuns(this);
  readonly chats: ChatSessions = new ChatSessions(this);
  readonly assistant: Assistant = new Assistant(this);
  readonly #sweptAt = new Map<string, number>();

  constructor(host: AirHost, events: SessionEvents) {
    this.host = host;
    this.push = events.push.bind(events);
  }

  sweepNowAndThen(workspace: Workspace): void {
    if (Date.now() - (this.#sweptAt.get(workspace.id) ?? 0) < SWEEP_INTERVAL_MS) return;
    this.#sweptAt.set(workspace.id, Date.now());
    sweepSessions(this.host, workspace).catch((error: unknown) =>
      sessionLogger().warn('[Air] Old sessions were not deleted:', error),
    );
  }

  /** For a workspace that is removed; without one, for all. Their sessions are stopped by their own engine. */
  close(workspaceId?: string): void {
    const prefix = workspaceId ? `${workspaceId}::` : '';
    this.runs.abandon(prefix);
    this.chats.forgetWarmUp(prefix);
    this.activeNodes.remove((key) => key.startsWith(prefix));
  }
}
