import type { Said } from '@velto/core/said';
import type { SelfManagement, WorkspaceServices } from './engine-services.ts';
import type { ToolResult } from './response.ts';
import type { ToolSourceConfig } from './source-config.ts';
import type { SourceServices } from './source-services.ts';

export type { BrowserPaneFns } from './browser-pane-fns.ts';
export type { ToolSourceConfig } from './source-config.ts';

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
  /** What else gets the secrets, as a server that renews them. */
  otherReceivers?: string[];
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

export interface ValidationIssue {
  /** Display name: relative to the workspace, or to the configuration directory. */
  file: string;
  /** Place inside the file; empty when the finding is about the whole file. */
  path: string;
  message: string;
  said?: Said;
  severity: 'error' | 'warning';
  suggestion?: string;
}

/** `valid` holds exactly when `errors` is empty. */
export interface ValidationResult {
  valid: boolean;
  errors: ValidationIssue[];
  warnings: ValidationIssue[];
}

export interface ConfigValidators {
  validateConfig(): ValidationResult;
  validateSource(workspacePath: string, slug: string): ValidationResult;
  validateAllSources(workspacePath: string): ValidationResult;
  validateStatuses(workspacePath: string): ValidationResult;
  validatePreferences(): ValidationResult;
  /** Of one source, or of everything. */
  validatePermissions(workspacePath: string, sourceSlug?: string): ValidationResult;
  validateAutomations(workspacePath: string): ValidationResult;
  validateToolIcons(): ValidationResult;
  validateAll(workspacePath: string): ValidationResult;
  validateSkill(workspacePath: string, slug: string): ValidationResult;
}

export interface PreferencesUpdate {
  name?: string;
  timezone?: string;
  location?: { city?: string; region?: string; country?: string };
  notes?: string;
  includeCoAuthoredBy?: boolean;
}

interface DeveloperFeedback {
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
export interface SessionToolContext extends SelfManagement, WorkspaceServices, SourceServices {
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
  validators: ConfigValidators;
  loadSourceConfig(slug: string): ToolSourceConfig | null;
  /** Makes a stored "~/…" absolute again. */
  expandPath(portablePath: string): string;
  isIconUrl(text: string): boolean;
  /** Scheme and host of the service that a source connects to. */
  deriveServiceUrl(source: Pick<ToolSourceConfig, 'type' | 'api' | 'mcp'>): string | null;
  /** Answers the notes that others took the place of. */
  updatePreferences?: (changes: PreferencesUpdate) => string | undefined;
  submitFeedback?: (feedback: DeveloperFeedback) => void;
}

export type ToolHandler = (context: SessionToolContext, args: Record<string, unknown>) => Promise<ToolResult>;
