import type { EngineWords } from '../i18n/say.ts';
import type { Said } from '@velto/core/said';

type PermissionRequestType =
  | 'bash'
  | 'file_write'
  | 'mcp_mutation'
  | 'api_mutation'
  | 'admin_approval'
  /** Not about what a call may do, but whether what it did shall stay: a no takes it back. */
  | 'settings_change';

/** One text in the place of another. Without `original` it replaces the whole file. */
export interface RequestedChange {
  original?: string;
  modified: string;
}

/**
 * What "always allow" covers for the rest of the session: all that a program or tool does, or just this command of it,
 * curl and wget to a host, or what a web page sends to an address, with other numbers and texts, too.
 */
export type ApprovalCoverage =
  | { program: string; isExact?: boolean }
  | { tool: string }
  | { host: string }
  | { sends: string };

/** A question that an agent puts to the user before a tool call runs. */
export interface PermissionRequest {
  /** `respondToPermission` answers by this id. */
  requestId: string;
  /** The call that waits for the answer; absent for a browser action. */
  toolUseId?: string;
  toolName: string;
  /** The connector whose tool it is, as its user has named it. */
  source?: string;
  /** What the command preview shows: a command line, a path, a tool name, or a method and path. */
  command: string;
  description: string;
  /** Whether the description says the whole command, which would else be shown twice. */
  saysCommand?: boolean;
  /** Where the command would run, if the shell has left the chat's folder. */
  folder?: string;
  /** The part of a command line that "always allow" is about: in `cd app && npm test` it is `npm test`. */
  uncoveredCommand?: string;
  /** Null when such a call is asked about every time. */
  coverage?: ApprovalCoverage | null;
  /** What a source would be sent. Not part of `command`, by which an approval is remembered. */
  payload?: string;
  /** What would be written to the file that `command` names. */
  changes?: RequestedChange[];
  /** Absent for a browser action. */
  type?: PermissionRequestType;
  appName?: string;
  reason?: string;
  impact?: string;
  requiresSystemPrompt?: boolean;
  rememberForMinutes?: number;
  commandHash?: string;
  approvalTtlSeconds?: number;
  said?: Said;
}

/** A question before it is put to anybody. */
export interface PermissionQuestion extends Omit<PermissionRequest, 'requestId'> {
  description: EngineWords;
  reason?: EngineWords;
  impact?: EngineWords;
  /** The places and texts that an "always allow" covers from then on. */
  sees?: readonly string[];
  isExact?: boolean | undefined;
  onAlwaysAllow?(): void;
}

/** A question as Ask mode words it, before an agent ties it to a tool. */
export interface AskModePrompt extends Omit<PermissionQuestion, 'toolName' | 'type'> {
  promptType: PermissionRequestType;
}

/** One browser action that cannot be undone. */
export interface BrowserActionInfo {
  /** To answer is to agree to what a page asks in a dialog. */
  action: 'answer' | 'click' | 'press' | 'send' | 'upload';
  label: string;
  url?: string;
  /** What would be sent. */
  content?: string;
  onAlwaysAllow?(): void;
}
