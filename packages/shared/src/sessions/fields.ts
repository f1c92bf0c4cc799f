import type { ThinkingLevel } from '../config/models/thinking.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { AgentWords } from '../permissions/reach.ts';

/** An accepted plan whose execution waits until the conversation has been compacted. */
export interface PendingPlanExecution {
  planPath: string;
  /** What stood in the chat input when the plan was accepted. */
  draftInputSnapshot: string;
  awaitingCompaction: boolean;
  /** True once the message that executes the plan was sent, so that a restart does not send it twice. */
  executionDispatched?: boolean;
}

/** The automation that started a session. */
export interface SessionTrigger {
  automationName: string;
  timestamp: number;
  event?: string;
  /** Length of the chain of sessions that automations started one from another. */
  depth?: number;
  sourceSessionId?: string;
}

export type ShareMode = 'full' | 'selection' | 'single';

/** What the table calls the types of its fields. */
export interface FieldTypes {
  text: string;
  texts: string[];
  boolean: boolean;
  /** Times are milliseconds since the epoch. */
  number: number;
  permissionMode: PermissionMode;
  thinkingLevel: ThinkingLevel;
  shareMode: ShareMode;
  plan: PendingPlanExecution;
  trigger: SessionTrigger;
  agentWords: AgentWords;
}

interface FieldRow {
  type: keyof FieldTypes;
  /** Windows are sent every field. Their lists know this one too, and not only the open chat. */
  listed?: true;
  /** Whoever makes a session may give it, a window too. */
  given?: true;
  /**
   * Its user and other programs may change it at any time, also in the file. A yes-or-no names the two commands that
   * set and clear it. The rest belongs to whoever runs the session.
   */
  changedBy?: 'anyone' | readonly [set: string, clear: string];
  /** It goes along to another workspace or server. */
  travels?: true;
}

/** All that a session keeps beside its messages. The header of its file has these fields, in this order. */
export const SESSION_FIELDS = {
  id: { type: 'text', listed: true },
  workspaceRootPath: { type: 'text' },
  /** The agent backend's own id of the conversation. */
  sdkSessionId: { type: 'text', travels: true },
  /** The folder the backend's conversation was started in. */
  sdkCwd: { type: 'text' },
  createdAt: { type: 'number', listed: true, travels: true },
  lastUsedAt: { type: 'number' },
  lastMessageAt: { type: 'number', listed: true, travels: true },
  name: { type: 'text', listed: true, given: true, changedBy: 'anyone', travels: true },
  isFlagged: { type: 'boolean', listed: true, given: true, changedBy: ['flag', 'unflag'], travels: true },
  sessionStatus: { type: 'text', listed: true, given: true, changedBy: 'anyone', travels: true },
  /** Label ids, or ids with a value as in "priority::2". */
  labels: { type: 'texts', listed: true, given: true, changedBy: 'anyone', travels: true },
  /** Which of these texts agents chose: no automation may take them for the user's. */
  agentWords: { type: 'agentWords' },
  /** Left out of the windows' session lists. */
  hidden: { type: 'boolean', listed: true, given: true, travels: true },
  lastReadMessageId: { type: 'text', listed: true, changedBy: 'anyone' },
  hasUnread: { type: 'boolean', listed: true, changedBy: 'anyone' },
  enabledSourceSlugs: { type: 'texts', listed: true, given: true, changedBy: 'anyone', travels: true },
  permissionMode: { type: 'permissionMode', listed: true, given: true, changedBy: 'anyone', travels: true },
  previousPermissionMode: { type: 'permissionMode', travels: true },
  workingDirectory: { type: 'text', listed: true, given: true, changedBy: 'anyone', travels: true },
  model: { type: 'text', listed: true, given: true, changedBy: 'anyone', travels: true },
  llmConnection: { type: 'text', listed: true, given: true, changedBy: 'anyone', travels: true },
  connectionLocked: { type: 'boolean', travels: true },
  thinkingLevel: { type: 'thinkingLevel', given: true, changedBy: 'anyone', travels: true },
  sharedUrl: { type: 'text', listed: true, changedBy: 'anyone' },
  sharedId: { type: 'text', listed: true, changedBy: 'anyone' },
  shareMode: { type: 'shareMode', listed: true, changedBy: 'anyone' },
  sharedMessageIds: { type: 'texts', listed: true, changedBy: 'anyone' },
  pendingPlanExecution: { type: 'plan' },
  /** Found set in a stored session, its last turn was cut off by a crash or a quit. */
  isTurnRunning: { type: 'boolean' },
  /**
   * While a turn runs: the workspace's id there. Another computer or process has another id for a folder they share.
   */
  turnRunsIn: { type: 'text' },
  /** Found set in a stored session, shells that ran in the background ended with their process. */
  hasRunningShells: { type: 'boolean' },
  isArchived: { type: 'boolean', listed: true, changedBy: ['archive', 'unarchive'] },
  archivedAt: { type: 'number', listed: true, changedBy: 'anyone' },
  branchFromMessageId: { type: 'text' },
  branchFromSdkSessionId: { type: 'text' },
  branchFromSessionPath: { type: 'text' },
  branchFromSdkCwd: { type: 'text' },
  branchFromSdkTurnId: { type: 'text' },
  /** The first copied message that the backend's conversation lacks, empty for all; the next turn is told the rest. */
  branchSeedFromMessageId: { type: 'text' },
  transferredSessionSummary: { type: 'text', travels: true },
  transferredSessionSummaryApplied: { type: 'boolean', travels: true },
  triggeredBy: { type: 'trigger' },
  projectId: { type: 'text', listed: true, given: true, changedBy: 'anyone' },
  folderId: { type: 'text', listed: true, given: true, changedBy: 'anyone' },
  parentSessionId: { type: 'text', listed: true, given: true },
  /** Column of the task board, independent of the status. */
  kanbanColumn: { type: 'text', listed: true, changedBy: 'anyone' },
  taskSlug: { type: 'text', listed: true, given: true },
  taskRunId: { type: 'text', listed: true, given: true },
  taskNodeId: { type: 'text', listed: true, given: true },
  taskNodeCount: { type: 'number', listed: true },
  taskDraft: { type: 'boolean', listed: true, given: true },
  /** Whose chat it is. */
  colleagueId: { type: 'text' },
  /** What was settled in a chat as "New chat" began it. Until its first message, it may go when it is left unused. */
  begunWith: { type: 'texts' },
} as const satisfies Record<string, FieldRow>;

type Rows = typeof SESSION_FIELDS;

type FieldValues = { -readonly [Field in keyof Rows]?: FieldTypes[Rows[Field]['type']] };

export interface SessionFields extends FieldValues {
  id: string;
  workspaceRootPath: string;
  createdAt: number;
  lastUsedAt: number;
}

/** The fields that have an entry in the column, or this very one. */
export type FieldWith<Column extends keyof FieldRow, Entry = unknown> = {
  [Field in keyof Rows]: Rows[Field] extends Record<Column, Entry> ? Field : never;
}[keyof Rows];

export const SESSION_PERSISTENT_FIELDS = Object.keys(SESSION_FIELDS) as (keyof SessionFields)[];

export const fieldsWith = <Column extends keyof FieldRow>(column: Column): FieldWith<Column>[] =>
  SESSION_PERSISTENT_FIELDS.filter((field) => column in SESSION_FIELDS[field]) as FieldWith<Column>[];

type SwitchedField = FieldWith<'changedBy', readonly string[]>;

export type SwitchCommand = Rows[SwitchedField]['changedBy'][number];

/** What the commands do that the table names. */
export const SWITCHES = Object.fromEntries(
  fieldsWith('changedBy').flatMap((field) => {
    const { changedBy } = SESSION_FIELDS[field];
    return changedBy === 'anyone' ? [] : changedBy.map((command, index) => [command, { field, value: index === 0 }]);
  }),
) as Record<SwitchCommand, { field: SwitchedField; value: boolean }>;

/** Of any session record the persisted fields it holds, in file order. */
export function pickSessionFields<T extends object>(session: T): Pick<T, keyof T & keyof SessionFields> {
  const source = session as Record<string, unknown>;
  const picked: Record<string, unknown> = {};
  for (const field of SESSION_PERSISTENT_FIELDS) {
    if (source[field] !== undefined) picked[field] = source[field];
  }
  return picked as Pick<T, keyof T & keyof SessionFields>;
}
