import type { ToolResult } from './response.ts';

export type { ToolResult } from './response.ts';

export type AuthRequestType = 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft' | 'credential';

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header';

/** A source that the user must sign in to, or whose credentials the user must type. */
export interface AuthRequest {
  type: AuthRequestType;
  requestId: string;
  sessionId: string;
  sourceSlug: string;
  sourceName: string;
  service?: string;
  mode?: CredentialInputMode;
  labels?: { credential?: string; username?: string; password?: string };
  description?: string;
  hint?: string;
  headerName?: string;
  headerNames?: string[];
  sourceUrl?: string;
  passwordRequired?: boolean;
}

export interface QuestionRequest {
  requestId: string;
  sessionId: string;
  question: string;
  /** Never empty. */
  options?: string[];
  allowFreeText: boolean;
}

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

export type ListedSession = Pick<
  SessionInfo,
  'id' | 'name' | 'labels' | 'status' | 'createdAt' | 'projectId' | 'folderId'
>;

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
  setSessionLabels?: (sessionId: string | undefined, labels: string[]) => Promise<void>;
  setSessionStatus?: (sessionId: string | undefined, status: string) => Promise<void>;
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

export interface PreferencesUpdate {
  name?: string;
  timezone?: string;
  location?: { city?: string; region?: string; country?: string };
  notes?: string;
  includeCoAuthoredBy?: boolean;
}

export interface DeveloperFeedback {
  id: string;
  timestamp: string;
  sessionId: string;
  message: string;
}

export interface SessionToolCallbacks {
  onPlanSubmitted: (planPath: string) => void | Promise<void>;
  onAuthRequest: (request: AuthRequest) => void | Promise<void>;
  onQuestionAsked?: (request: QuestionRequest) => void | Promise<void>;
}

/** A tool handler's only way into the rest of the system. */
export interface SessionToolContext extends SelfManagement {
  sessionId: string;
  workspacePath: string;
  readonly sourcesPath: string;
  readonly skillsPath: string;
  plansFolderPath: string;
  sessionPath: string;
  dataPath: string;
  callbacks: SessionToolCallbacks;
  fs: {
    exists(path: string): boolean;
    readFile(path: string): string;
    readFileBuffer(path: string): Uint8Array;
    writeFile(path: string, content: string): void;
    isDirectory(path: string): boolean;
    readdir(path: string): string[];
    stat(path: string): { size: number; isDirectory(): boolean };
  };
  updatePreferences?: (changes: PreferencesUpdate) => void;
  submitFeedback?: (feedback: DeveloperFeedback) => void;
}

export type ToolHandler = (context: SessionToolContext, args: Record<string, unknown>) => Promise<ToolResult>;
