import type { Said } from '@velto/core/said';
import type { AirBlockSettings } from './settings.ts';

/**
 * Times are milliseconds since the epoch, positions are in the plane's own units. What is unset is absent, never null.
 */

export type AirWaitStatus = 'awaiting-auth' | 'awaiting-answer';
export type AirBlockStatus = 'idle' | 'queued' | 'running' | AirWaitStatus | 'done' | 'error';
export type AirEntityKind = 'skill' | 'source' | 'flow' | 'automation';

export interface AirMade {
  kind: AirEntityKind;
  slug: string;
  name?: string;
}

export interface AirBlockCode {
  language: string;
  source: string;
  output?: string;
  error?: string;
  ms?: number;
  ranAt?: number;
}

export interface AirBlockArtefact {
  /** "component" is mounted with the component runtime; everything else is a page. */
  kind: string;
  source: string;
  /** On the canvas, once the user has resized it. */
  height?: number;
}

export interface AirBlockUsage {
  ms: number;
  /** Without those read from the cache. */
  inputTokens: number;
  outputTokens: number;
  cachedTokens?: number;
  cacheCreationTokens?: number;
  costUsd?: number;
  toolCostUsd?: number;
  /** Absent in old records, whose `costUsd` is the total of their whole session. */
  perRun?: boolean;
}

/** What only the engine writes. */
interface AirRunFields {
  status: AirBlockStatus;
  sessionId?: string;
  startedAt?: number;
  ranAt?: number;
  error?: string;
  said?: Said;
  usage?: AirBlockUsage;
  made?: AirMade[];
  /** Connector slugs, `BROWSER_TOOL_MARKER` and "cli:<service>". */
  usedSources?: string[];
}

export interface AirBlock extends AirRunFields, AirBlockSettings {
  id: string;
  x: number;
  y: number;
  width?: number;
  prompt: string;
  /** A muted block neither runs with its frame nor feeds others, but passes on what feeds it. */
  enabled: boolean;
  createdAt: number;
  deletedAt?: number;
  files?: string[];
  fromTool?: { kind: AirEntityKind; slug: string; name: string };
  code?: AirBlockCode;
  artefact?: AirBlockArtefact;
  starred?: boolean;
}

/** `from` feeds `to`. */
export interface AirEdge {
  from: string;
  to: string;
}

/** The session that a chat node's next message continues, and what it was opened with. Only the engine writes these. */
interface AirGroupSession {
  sessionId?: string;
  sessionModel?: string;
  sessionPermissionMode?: string;
  sessionLlmConnection?: string;
}

/** A chat node: blocks shown as one conversation. */
export interface AirGroup extends AirGroupSession {
  id: string;
  x: number;
  y: number;
  width?: number;
  height?: number;
  blockIds: string[];
  createdAt: number;
  name?: string;
  /** The last title that the application gave; a `name` that differs was typed by the user and stays. */
  nameAuto?: string;
  icon?: string;
  color?: string;
  /** A data URL; in older canvases a path. */
  cover?: string;
  /** The cover's focal point, in percent from its top. */
  coverY?: number;
}

/** A named region around blocks. The agents' tools and automations call it a group. */
export interface AirFrame {
  id: string;
  blockIds: string[];
  name?: string;
  /** "accent", "green", "amber", "rose", "violet" or "#rrggbb". */
  tone?: string;
  instructions?: string;
  starred?: boolean;
  createdAt: number;
}

export interface AirFolder {
  id: string;
  name: string;
  x: number;
  y: number;
  blockIds: string[];
  createdAt: number;
}

export interface AirCanvas {
  version: number;
  id: string;
  name?: string;
  icon?: string;
  deletedAt?: number;
  /** Binned ones too, in the order in which they were added. */
  blocks: AirBlock[];
  edges: AirEdge[];
  groups?: AirGroup[];
  frames?: AirFrame[];
  folders?: AirFolder[];
  instructions?: string;
  /** Rises with every write, so of two copies the newer one is known. */
  updatedAt: number;
}

export interface AirCanvasSummary extends Pick<AirCanvas, 'id' | 'name' | 'icon' | 'updatedAt' | 'deletedAt'> {
  /** Chat nodes and loose blocks. */
  blockCount: number;
}

export interface AirBlockOutput {
  blockId: string;
  text: string;
  sessionId?: string;
  completedAt: number;
  /** It is the notice of a "/clear": the agent knows nothing of what stands before it. */
  clearsMemory?: boolean;
}

export type AirAnswerParts = Pick<AirBlock, 'artefact' | 'code'>;

/** A past answer; `completedAt` tells it from the block's others. */
export interface AirBlockVersion extends AirAnswerParts {
  text: string;
  completedAt: number;
  sessionId?: string;
  clearsMemory?: boolean;
  costUsd?: number;
}

export interface AirRunRecord extends Partial<Omit<AirBlockUsage, 'ms' | 'perRun'>> {
  blockId: string;
  startedAt: number;
  ms: number;
  outcome: 'done' | 'error' | 'cancelled';
  sessionId?: string;
  prompt: string;
  answer?: string;
  error?: string;
  said?: Said;
  runBatchId?: string;
  runGroupId?: string;
  model?: string;
  llmConnection?: string;
  permissionMode?: string;
}

export interface AirGroupRunResult {
  ran: number;
  /** Block ids. */
  failed: string[];
  /** One of its blocks was stopped, so no more were started. */
  isStopped?: true;
}

export interface AirCodeResult {
  output: string;
  error?: string;
  ms: number;
}

export interface ActiveAirNode {
  workspaceId: string;
  workspaceName?: string;
  canvasId: string;
  canvasName?: string;
  blockId: string;
  groupId?: string;
  title: string;
  icon?: string;
  color?: string;
  status: 'running' | AirWaitStatus;
  needsAction: boolean;
  startedAt?: number;
  /** Only in the last list that holds the node: the next one lacks it, however its run has ended. */
  outcome?: AirRunRecord['outcome'];
}

export interface CanvasAssetInfo {
  filename: string;
  /** Under the assets folder, with "/" between its parts. */
  relativePath: string;
  sizeBytes: number;
  mimeType: string;
  uploadedAt: number;
  absolutePath: string;
}

/** With one of `base64`, `text` and `sourcePath`. */
export interface CanvasAssetUpload {
  filename: string;
  relativePath?: string;
  base64?: string;
  text?: string;
  sourcePath?: string;
}

export interface AirAssistantTurn {
  who: 'you' | 'it';
  text: string;
  made?: AirMade[];
}

export interface AirAssistantConversation {
  sessionId: string;
  turns: AirAssistantTurn[];
}
