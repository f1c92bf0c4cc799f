import { PriceList } from '@velto/shared/air/pricing/index';
import { ActiveNodes } from '../air/active-nodes.ts';
import { Assistant } from '../air/assistant.ts';
import { type AirSignals, Canvases } from '../air/canvases.ts';
import type { AirHost } from '../air/host.ts';
import { BlockRuns, type Flight } from '../air/runs/block-runs.ts';
import { ChatSessions } from '../air/runs/chat-sessions.ts';
import { OpenFrames } from '../air/runs/open-frames.ts';
import { SessionSweep } from '../air/session-sweep.ts';
import type { SessionEvents } from '../sessions/events.ts';
import { Signals } from '../sessions/signals.ts';

/** The canvases of all workspaces, and what runs on them. It reads nothing and starts nothing until it is asked. */
export class AirEngine {
  readonly host: AirHost;
  readonly push: SessionEvents['push'];
  readonly prices = new PriceList();
  readonly activeNodes = new ActiveNodes((nodes) => this.push('air:activeNodesChanged', null, nodes));
  readonly inFlight = new Map<string, Flight>();
  readonly openFrames = new OpenFrames();
  readonly signals = new Signals<AirSignals>();
  readonly canvases = new Canvases(this);
  readonly chats = new ChatSessions(this);
  readonly assistant = new Assistant(this);
  readonly sweep: SessionSweep;
  readonly runs: BlockRuns;

  constructor(host: AirHost, events: SessionEvents) {
    this.host = host;
    this.push = events.push.bind(events);
    this.sweep = new SessionSweep(host);
    this.runs = new BlockRuns(this);
  }

  /** For a workspace that is removed; without one, for all. Their sessions are stopped by their own engine. */
  close(workspaceId?: string): void {
    const prefix = workspaceId ? `${workspaceId}::` : '';
    this.runs.abandon(prefix);
    this.chats.forgetWarmUp(prefix);
    this.activeNodes.remove((key) => key.startsWith(prefix));
  }
}
