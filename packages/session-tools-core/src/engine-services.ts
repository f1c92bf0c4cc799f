/**
 * Describes what tools may ask of the session engine and of the workspace's flows, messaging and
 * canvas, as types plus one table. Every service is an optional member, so a tool has to check
 * that it is there before calling it. The plain interfaces are the requests and answers that these
 * members exchange. EngineServices joins all the members, and MEANS_OWN_SESSION must hold an entry
 * for each of them.
 */
export interface SessionInfo {
  id: string;
  name: string;
  labels: string[];
  status: string;
  permissionMode: string;
  createdAt: number;
  workingDirectory?: string;
  projectId?: string;
  folderId?: string;
  llmConnection?: string;
  model?: string;
  isActive: boolean;
}

export interface SessionFilter {
  status?: string;
  label?: string;
  search?: string;
  /** "recent", "name" or "status". */
  sortBy?: string;
  limit?: number;
  offset?: number;
}

/**
 * A list entry carries less than SessionInfo: permission mode, working directory, model,
 * connection and activity are left out. A tool that needs them has to ask getSessionInfo for the
 * session.
 */
type ListedSession = Pick<SessionInfo, 'id' | 'name' | 'labels' | 'status' | 'createdAt' | 'projectId' | 'folderId'>;

export interface SessionPage {
  total: number;
  returned: number;
  sessions: ListedSession[];
}

export interface ListedTask {
  taskId: string;
  intent?: string;
  status: 'running' | 'orphaned' | 'completed' | 'failed' | 'stopped';
  startTime: number;
  elapsedSeconds: number;
  completedAt?: number;
}

export interface LabelResolution {
  resolved: string[];
  unknown: string[];
  available: string[];
  reasons?: Record<string, string>;
}

/**
 * A null in resolved means that no status was found for the word, so it has to be checked before
 * the status is set.
 */
export interface StatusResolution {
  resolved: string | null;
  available: string[];
  category?: 'open' | 'closed';
}

export interface AttachmentRequest {
  path: string;
  name?: string;
}

export interface AgentMessageDelivery {
  delivery: 'queued' | 'delivered';
  targetBusy: boolean;
}

/** How tools reach the session engine. Absent members mean that no engine stands behind the session. */
export interface SelfManagement {
  /**
   * The id comes first and has to be passed, even if as undefined. MEANS_OWN_SESSION holds false
   * for this member and the next, so a missing id is not taken there as the tool's own session.
   */
  setSessionLabels?: (sessionId: string | undefined, labels: string[]) => Promise<void>;
  setSessionStatus?: (sessionId: string | undefined, status: string) => Promise<void>;
  /**
   * Answers at once, without a promise, and may give null, which callers have to handle apart from
   * the member being absent.
   */
  getSessionInfo?: (sessionId?: string) => SessionInfo | null;
  listSessions?: (filter: SessionFilter) => SessionPage;
  listBackgroundTasks?: (sessionId?: string) => ListedTask[];
  resolveLabels?: (labels: string[]) => LabelResolution;
  resolveStatus?: (status: string) => StatusResolution;
  sendAgentMessage?: (
    sessionId: string,
    message: string,
    attachments?: AttachmentRequest[],
  ) => Promise<AgentMessageDelivery>;
}

export interface MessagingBinding {
  platform: string;
  channelId: string;
  channelName?: string;
  /** A topic within the channel. */
  threadId?: string | number;
  enabled: boolean;
}

/**
 * The engine's form of the run_flow arguments: handleRunFlow turns flow into slug and
 * timeout_seconds into timeoutSeconds.
 */
export interface FlowRequest {
  slug: string;
  params?: Record<string, unknown>;
  input?: string;
  wait?: boolean;
  timeoutSeconds?: number;
}

/**
 * The entries of after name other steps by their id, so a step that others follow needs one
 * although the type leaves it optional.
 */
export interface CanvasStep {
  id?: string;
  prompt: string;
  after?: string[];
  model?: string;
  /**
   * Takes the stored names. The build_process handler translates its own words first, so "explore"
   * arrives here as "safe".
   */
  permissionMode?: string;
  sources?: string[];
  enabled?: boolean;
}

/**
 * Edges refer to blocks by id and run from the feeding block to the fed one. Groups likewise hold
 * only block ids.
 */
export interface CanvasView {
  blocks: {
    id: string;
    prompt: string;
    status: string;
    enabled: boolean;
    model?: string;
    sources?: string[];
    error?: string;
    answer?: string;
  }[];
  edges: { from: string; to: string }[];
  groups: { id: string; name?: string; blockIds: string[] }[];
}

/**
 * The ok flag tells the two forms apart: availability can be read only after it has been found
 * true, reason only after false.
 */
export type SourceActivation = { ok: true; availability: string } | { ok: false; reason: string };

/**
 * The flow handlers destructure these members from their context and call them bare, so an
 * implementation cannot rely on this.
 */
export interface FlowServices {
  listFlows?: (search?: string) => Promise<unknown[]>;
  /**
   * Only ok is promised by the type. The handler passes the whole result on as JSON, so additional
   * fields such as a hint reach the agent too.
   */
  runFlow?: (request: FlowRequest) => Promise<{ ok: boolean }>;
  /** The latest run when none is named. */
  getFlowRun?: (flow: string, runId?: string) => unknown;
}

export interface MessagingServices {
  getMessagingBindings?: (sessionId?: string) => MessagingBinding[];
  /** Gives the number of those removed. */
  unbindMessagingChannel?: (sessionId?: string, platform?: string) => number;
}

export interface CanvasServices {
  buildAirProcess?: (request: { steps: CanvasStep[] }) => Promise<{ id: string; prompt: string }[]>;
  /** Gives a line for each edit. */
  editAirCanvas?: (request: { edits: { op: string }[] }) => Promise<string[]>;
  readAirCanvas?: () => Promise<CanvasView>;
}

/** How tools reach the workspace's other engines. Absent members mean that the session has none of theirs. */
export interface WorkspaceServices extends FlowServices, MessagingServices, CanvasServices {
  activateSourceInSession?: (sourceSlug: string) => Promise<SourceActivation>;
}

/**
 * A member added to any of the joined interfaces fails type checking until MEANS_OWN_SESSION has
 * an entry for it, because the mapped type there removes the optional marks.
 */
export type EngineServices = SelfManagement & WorkspaceServices;

/** All of them by name, and whether a call that names no session means the tool's own. */
export const MEANS_OWN_SESSION: { readonly [Name in keyof EngineServices]-?: boolean } = {
  setSessionLabels: false,
  setSessionStatus: false,
  getSessionInfo: true,
  listSessions: false,
  listBackgroundTasks: true,
  resolveLabels: false,
  resolveStatus: false,
  sendAgentMessage: false,
  activateSourceInSession: false,
  getMessagingBindings: true,
  unbindMessagingChannel: true,
  listFlows: false,
  runFlow: false,
  getFlowRun: false,
  buildAirProcess: false,
  editAirCanvas: false,
  readAirCanvas: false,
};
