import { RPC_CHANNELS as C, type RpcChannel } from './channels.ts';

/**
 * An exported session has up to 100 MB of files, which grow by a third on their way. A longer message ends the line.
 */
export const MAX_MESSAGE_BYTES = 256 * 1024 * 1024;

const MINUTE = 60_000;

/** For a dialog that waits for a person: the client's call, its handler and the server's call on the window. */
export const DIALOG_LIMIT_MS = 10 * MINUTE;

/** Whole files take minutes on a slow line. */
export const BULKY_LIMIT_MS = 5 * MINUTE;
const LARGE_REQUEST = 1024 * 1024;

/** Requests with files. Nobody sends what builds on a file before it is stored. */
const UPLOADS: ReadonlySet<string> = new Set<RpcChannel>([
  C.file.STORE_ATTACHMENT,
  C.file.GENERATE_THUMBNAIL,
  C.projects.UPLOAD_ASSET,
  C.air.UPLOAD_CANVAS_ASSET,
  C.resources.IMPORT,
]);

/** Answers with files. */
const DOWNLOADS: ReadonlySet<string> = new Set<RpcChannel>([
  C.file.READ,
  C.file.READ_BINARY,
  C.file.READ_DATA_URL,
  C.file.READ_PREVIEW_DATA_URL,
  C.file.READ_ATTACHMENT,
  C.file.STORE_ATTACHMENT,
  C.resources.EXPORT,
]);

/** They hold pasted pictures, and a newer one must not be taken for the older. */
const DRAFTS: ReadonlySet<string> = new Set(Object.values(C.drafts));

/**
 * What can be long on its way is overtaken by all messages but those of its row. A file is stored in the workspace that
 * its window is in, so a switch stays behind it.
 */
export function rowOfRequest(channel: string): string | undefined {
  // Beside the draft's text, and beside the files of a message.
  if (channel === C.drafts.SET_FILES) return channel;
  if (DRAFTS.has(channel)) return 'drafts';
  return UPLOADS.has(channel) || channel === C.window.SWITCH_WORKSPACE ? 'files' : undefined;
}

/**
 * Each history has a row of its own: whoever goes on to another chat waits neither for the first one nor for a file.
 */
export function rowOfAnswer(channel = '', args?: unknown[]): string | undefined {
  if (DRAFTS.has(channel)) return 'drafts';
  if (channel === C.sessions.GET_MESSAGES) return String(args?.[0]);
  return DOWNLOADS.has(channel) ? 'files' : undefined;
}

/** Events continue the answer that was given before them. */
export function rowOfEvent(channel: string, [event]: unknown[]): string | undefined {
  return DRAFTS.has(channel) ? 'drafts' : (event as { sessionId?: string } | null | undefined)?.sessionId;
}

const BULKY_CHANNELS: ReadonlySet<string> = new Set<string>([
  ...UPLOADS,
  ...DOWNLOADS,
  C.sessions.GET_MESSAGES,
  C.sessions.EXPORT,
  C.sessions.IMPORT,
  C.sessions.SEND_MESSAGE,
  C.file.READ_USER_ATTACHMENT,
  C.file.CHECK_ATTACHMENT,
  C.file.WRITE,
  C.drafts.GET,
  C.drafts.GET_ALL,
  C.drafts.SET_FILES,
  C.transfer.CHUNK,
]);

/**
 * Calls that may rightly take longer than a client (30 s) and the server (60 s) otherwise allow.
 * Both ends read this table, so that neither gives up while the other still works. `null` is no limit.
 */
const CHANNEL_LIMITS_MS: ReadonlyMap<string, number | null> = new Map<string, number | null>([
  ...Array.from(BULKY_CHANNELS, (channel): [string, number] => [channel, BULKY_LIMIT_MS]),
  // The user types a code on another page first.
  [C.llmConnections.START_PI_OAUTH, 15 * MINUTE],
  [C.llmConnections.START_COPILOT_OAUTH, 15 * MINUTE],
  [C.dialog.OPEN_FOLDER, DIALOG_LIMIT_MS],
  [C.file.OPEN_DIALOG, DIALOG_LIMIT_MS],
  [C.gitbash.BROWSE, DIALOG_LIMIT_MS],
  [C.auth.SHOW_LOGOUT_CONFIRMATION, DIALOG_LIMIT_MS],
  [C.auth.SHOW_DELETE_SESSION_CONFIRMATION, DIALOG_LIMIT_MS],
  [C.menu.QUIT, DIALOG_LIMIT_MS],
  [C.update.INSTALL, DIALOG_LIMIT_MS],
  [C.voice.TRANSCRIBE, 310_000],
  // The answer is the whole session with its files.
  [C.sessions.EXPORT, 10 * MINUTE],
  [C.sessions.EXPORT_REMOTE_TRANSFER, 5 * MINUTE],
  // Thousands of files on a busy disk.
  [C.sessions.DELETE, 5 * MINUTE],
  [C.skills.DELETE, 5 * MINUTE],
  [C.transfer.COMMIT, 5 * MINUTE],
  [C.transfer.CHUNK, 2 * MINUTE],
  [C.llmConnections.SETUP, 2 * MINUTE],
  [C.llmConnections.TEST, 2 * MINUTE],
  [C.llmConnections.TEST_SETUP, 2 * MINUTE],
  [C.sessions.COMMAND, 2 * MINUTE],
  [C.sources.BROWSER_SIGN_IN, 2 * MINUTE],
  [C.sources.GET_MCP_TOOLS, 2 * MINUTE],
  [C.air.FAN_OUT_BLOCK, 2 * MINUTE],
  // Answers after the whole run.
  [C.air.RUN_GROUP, null],
]);

/** How long a call of the channel may take: a time, `null` for no limit, or the end's own default. */
export function channelLimit(channel: string, defaultMs: number): number | null {
  const limit = CHANNEL_LIMITS_MS.get(channel);
  return limit === undefined ? defaultMs : limit;
}

/** Its request or its answer can fill a slow line for minutes, and every other call waits behind it. */
export const isBulky = (channel: string, requestLength = 0): boolean =>
  requestLength > LARGE_REQUEST || BULKY_CHANNELS.has(channel);

/** What a slow line carries in some seconds. */
const SHORT_REQUEST = 64 * 1024;

/** Between two ends that take long messages in pieces, such a call never fills the line. */
export function leavesLineFree(channel: string, args: unknown[], requestLength: number): boolean {
  if (rowOfRequest(channel)) return true;
  const hasFreeAnswer = channel === C.sessions.SEND_MESSAGE || rowOfAnswer(channel, args) !== undefined;
  return hasFreeAnswer && requestLength <= SHORT_REQUEST;
}
