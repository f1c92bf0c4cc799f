/*
 * Puts a handler on one page for each channel in a table whose keys are the channel names; the
 * loop at the end passes every entry to the page. Short answers are worked out in place, while
 * those that touch other windows, workspaces or remote servers go through the services that the
 * caller hands in. A handler that throws or rejects is how a page learns of a refusal, so errors
 * are thrown on purpose here. The one state kept between requests is the record of links that were
 * opened unasked.
 */
import { getWorkspaceByNameOrId, getWorkspaces, removeWorkspace } from '@velto/shared/config/workspaces';
import { getSetAsideFiles } from '@velto/shared/utils/disk/json-store';
import { getFileSlips } from '@velto/shared/utils/disk/last-sound';
import { getPassedOverFiles } from '@velto/shared/utils/disk/passed-over-files';
import { classifyExternalUrl, formatBlockedUrlError } from '@velto/shared/utils/network/url-safety';
import type { BridgeMessages, BridgeRequests, TransportStatusReport } from '../../bridge/contract.ts';
import { errorReports } from '../errors/error-reports.ts';
import { askToOpen } from '../links/ask-to-open.ts';
import { FirstFew } from '../links/first-few.ts';
import { createScope, mainLog, unscopedLog } from '../logger/index.ts';
import type { Page, Shell } from '../shell/types.ts';
import { changeLanguage } from './language.ts';
import { invokeOnServer } from './remote/remote-call.ts';
import { forgetServerKey } from './remote/server-key.ts';
import type { TransferHost } from './session-transfer.ts';

/**
 * Requests are optional here, so the table may leave some to other handlers, as the sign-in
 * channels are. Notices are not: a message added to the contract without an entry in the table
 * fails the type check.
 */
type Answers = {
  [K in keyof BridgeRequests]?: (
    ...args: Parameters<BridgeRequests[K]>
  ) => ReturnType<BridgeRequests[K]> | Promise<ReturnType<BridgeRequests[K]>>;
};
type Notices = { [K in keyof BridgeMessages]: (...args: BridgeMessages[K]) => void };

interface BridgeServices {
  shell: Shell;
  /** Unless the user would rather keep what some window has not saved. */
  relaunch(): Promise<void>;
  /** Opens a link of our own scheme from the window that holds it. */
  openDeepLink(url: string, page: Page): void;
  /** Serves an agent of the remote server that the window is connected to. */
  invokeBrowser: BridgeRequests['__browser:invoke'];
  /** Ends what still runs in a workspace that was taken off the list. */
  closeWorkspace(workspaceId: string): Promise<void>;
  /** As they are now: the window can change its workspace. */
  transferSource(): Pick<TransferHost, 'sessionManager' | 'sourceWorkspaceId'>;
}

/** Answers what a page's bridge asks of the main process itself; everything else goes over the RPC server. */
export function serveBridgeMessages(
  page: Page,
  { shell, relaunch, openDeepLink, invokeBrowser, closeWorkspace, transferSource }: BridgeServices,
): void {
  // Made once for the page and not inside the handler: what it remembers has to span all unasked
  // links of this page, and it must not mix them with those of other pages.
  const unasked = new FirstFew();
  const answers: Answers & Notices = {
    '__transport:status': logTransportStatus,
    '__window:error': ({ message, stack, tags }) => {
      // A stack is preferred to the bare message, which is written only when the error came
      // without one.
      unscopedLog.error(`[window ${page.id}]`, stack ?? message);
      // The tags are spread last, so a tag named `errorSource` replaces 'window'. Nothing waits
      // for the capture.
      void errorReports.capture({ message, stack }, { errorSource: 'window', ...tags });
    },
    '__window:log': ({ scope, level, values }) => createScope(scope)[level](...values),
    '__dialog:showMessageBox': async (spec) => ({
      response: await shell.messageBox({ ...spec, type: spec.type as 'question' }, page),
    }),
    '__dialog:showOpenDialog': (spec) => shell.openDialog(spec, page),
    '__shell:openExternal': async (url, isUnasked) => {
      // Dangerous addresses are refused before the question, so the user is never asked about a
      // page that would not be opened anyway.
      const classified = classifyExternalUrl(url);
      if (classified.kind === 'dangerous') throw new Error(formatBlockedUrlError(classified));
      if (isUnasked && !(await unasked.allows(() => askToOpen(shell, 'shell.openPage', url, page)))) {
        throw new Error('The user wants no more pages');
      }
      // Links of our own scheme stay inside the application and keep the page they came from; the
      // shell gets the rest.
      if (classified.kind === 'internal-deeplink') openDeepLink(url, page);
      else await shell.openExternal(url);
    },
    '__shell:openPath': async (path) => {
      // The shell answers with the text of an error, and an empty text counts as success: the page
      // then gets an object without `error`.
      const error = await shell.openPath(path);
      return error ? { error } : {};
    },
    '__shell:showItemInFolder': (path) => shell.showItem(path) as unknown as void,
    '__browser:invoke': invokeBrowser,
    'server:invokeOnServer': (url, token, channel, ...args) => invokeOnServer(url, token, channel, args),
    'i18n:changeLanguage': (code) => changeLanguage(code) as unknown as void,
    'app:relaunch': (options) => void (options?.unasked ? shell.relaunch() : relaunch()),
    'app:getSetAsideFiles': getSetAsideFiles,
    'app:getPassedOverFiles': getPassedOverFiles,
    'app:getFileSlips': getFileSlips,
    'workspace:remove': async (workspaceId) => {
      // Read before the removal, since the workspace can no longer be looked up by its ID
      // afterwards.
      const serverUrl = getWorkspaceByNameOrId(workspaceId)?.remoteServer?.url;
      // When nothing was removed, the running work and the server's key stay untouched.
      if (!(await removeWorkspace(workspaceId))) return false;
      await closeWorkspace(workspaceId);
      // Listed after the removal, so the removed workspace does not count as a user of its own
      // server. If two workspaces share a server and one goes, the URL is still in this list.
      // Local workspaces add nothing, as `flatMap` drops the empty array.
      const urlsInUse = getWorkspaces().flatMap(({ remoteServer }) => remoteServer?.url ?? []);
      if (serverUrl) forgetServerKey(serverUrl, urlsInUse);
      return true;
    },
    'session:transferToRemoteWorkspace': async (sessionId, targetWorkspaceId, sessionIndex, sessionCount) => {
      // A session sent without a place in a series is reported as index 0 of 1.
      const place = { sessionIndex: sessionIndex ?? 0, sessionCount: sessionCount ?? 1 };
      // The source is taken when the request arrives and copied into the host, so a window that
      // changes its workspace during the transfer does not change where the session comes from.
      const host: TransferHost = {
        ...transferSource(),
        findWorkspace: getWorkspaceByNameOrId,
        onProgress: (chunkSent, chunkTotal) => page.send('transfer:progress', { ...place, chunkSent, chunkTotal }),
        log: mainLog,
      };
      // Loaded at the first transfer only; the import at the top brings in just a type and loads
      // nothing.
      const { transferSession } = await import('./session-transfer.ts');
      return transferSession(host, sessionId, targetWorkspaceId);
    },
  };
  for (const [channel, answer] of Object.entries(answers)) {
    page.handle(channel, answer as (...args: unknown[]) => unknown);
  }
}

/**
 * The report comes from a page, so its type holds for the compiler only and is checked again here.
 * A level other than 'error' or 'warn' is written as info. The log method is called detached from
 * `mainLog`, so it must not depend on `this`.
 */
function logTransportStatus(report: TransportStatusReport): void {
  if (typeof report !== 'object' || report === null) return;
  const { level, message = '[transport] status update', status, attempt, nextRetryInMs, error, close, url } = report;
  const write = level === 'error' || level === 'warn' ? mainLog[level] : mainLog.info;
  write(message, { status, attempt, nextRetryInMs, error, close, url });
}
