import { isOpenRequest, settlesRequest, STANDING_ROLES } from '@velto/core/message-rules';
import { normalizePermissionMode } from '../../permissions/mode-types.ts';
import { toPortablePath } from '../../utils/paths.ts';
import { extractPreview } from './preview.ts';
import { pickSessionFields, SESSION_FIELDS, SESSION_PERSISTENT_FIELDS, type FieldTypes } from '../fields.ts';
import type { ComputedHeaderFields, SessionHeader, StoredSession } from '../types.ts';

/** What people and other programs change in a session file from outside the session engine. */
const METADATA_FIELDS = [
  'name',
  'labels',
  'isFlagged',
  'sessionStatus',
  'permissionMode',
  'hasUnread',
  'lastReadMessageId',
] as const satisfies readonly (keyof SessionHeader)[];

type LastMessageRole = ComputedHeaderFields['lastMessageRole'];

export function createSessionHeader(session: StoredSession): SessionHeader {
  const { messages } = session;
  return {
    ...pickSessionFields(session),
    // Should the process end before the turn, nobody has seen what became of it.
    hasUnread: session.isTurnRunning || session.hasUnread,
    workspaceRootPath: toPortablePath(session.workspaceRootPath),
    // A message that is newer counts as added since, and the clock may have been set back.
    lastUsedAt: Math.max(Date.now(), messages.at(-1)?.timestamp ?? 0),
    messageCount: messages.length,
    lastMessageRole: messages.findLast(({ type }) => STANDING_ROLES.has(type))?.type as LastMessageRole,
    preview: extractPreview(messages),
    tokenUsage: session.tokenUsage,
    lastFinalMessageId: messages.findLast((message) => message.type === 'assistant' && !message.isIntermediate)?.id,
    awaitsUser: isOpenRequest(messages.findLast(({ type, content }) => settlesRequest(type, content))) || undefined,
  };
}

export function normalizeHeaderPermissionModes<T extends Partial<SessionHeader>>(header: T): T {
  for (const field of ['permissionMode', 'previousPermissionMode'] as const) {
    const mode = normalizePermissionMode(header[field]);
    if (mode) header[field] = mode;
    else if (field in header) delete header[field];
  }
  return header;
}

const isText = (value: unknown) => typeof value === 'string';
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText);
/** Other programs count nanoseconds, which are beyond the last date; the day of such a time can't be told. */
const isTime = (value: unknown) => typeof value === 'number' && value >= 0 && value <= 8.64e15;

const TYPE_CHECKS: { [Type in keyof FieldTypes]?: (value: unknown) => boolean } = { text: isText, texts: isTextList };

const FIELD_CHECKS: readonly (readonly [keyof SessionHeader, (value: unknown) => boolean])[] = [
  ...SESSION_PERSISTENT_FIELDS.flatMap((field) => {
    const check = TYPE_CHECKS[SESSION_FIELDS[field].type];
    return check ? [[field, check] as const] : [];
  }),
  ['preview', isText],
  ['lastMessageAt', isTime],
];

/** People write these by hand, and `"labels": "bug"` in one file must not take the whole session list down. */
export function dropMalformedFields<T extends Partial<SessionHeader>>(header: T): T {
  for (const [field, isSound] of FIELD_CHECKS) {
    if (field in header && !isSound(header[field])) delete header[field];
  }
  return header;
}

/** Older files keep the status under another name, and a save would lose it. */
export function getStoredStatus(header: Partial<SessionHeader> & { todoState?: string }): string | undefined {
  return header.sessionStatus ?? header.todoState;
}

/** Equal texts mean equal metadata. */
export function getHeaderMetadataSignature(header: Partial<SessionHeader>): string {
  return JSON.stringify(Object.fromEntries(METADATA_FIELDS.map((field) => [field, header[field]])));
}

/** The local header with the given fields as they are on disk; a field that the disk lacks goes. */
export function mergeHeaderWithExternalMetadata(
  local: SessionHeader,
  disk: Partial<SessionHeader>,
  fields: readonly (keyof SessionHeader)[] = METADATA_FIELDS,
): SessionHeader {
  const merged: Record<string, unknown> = { ...local };
  for (const field of fields) {
    if (disk[field] === undefined) delete merged[field];
    else merged[field] = disk[field];
  }
  return merged as unknown as SessionHeader;
}
