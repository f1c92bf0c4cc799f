/*
 * Registers the RPC handlers with which windows and other clients read, edit, test and replay the
 * automations of a workspace. Reading goes from the workspace's root path to its config file, and
 * the secrets are taken out for callers that are not a window of this machine. Edits change the
 * file first and then report the change through the session manager. Testing, replaying and the
 * history of one automation are passed on to modules that are loaded on the first call.
 */
import { existsSync } from 'node:fs';
import {
  AUTOMATION_HISTORY_MAX_RUNS_PER_MATCHER as MAX_RUNS,
  AUTOMATIONS_CONFIG_FILE,
} from '@velto/shared/automations/constants';
import { listOpenRuns } from '@velto/shared/automations/history/open-runs';
import { readAutomationHistory } from '@velto/shared/automations/history/store';
import { resolveAutomationsConfigPath } from '@velto/shared/automations/paths';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { withoutAutomationSecrets } from '@velto/shared/automations/webhooks/hidden-secrets';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { withOthers } from '@velto/shared/workspaces/settings-file';
import type { Logger } from '../../platform/types.ts';
import type { RpcServer } from '../../transport/types.ts';
import { isOwnWindow } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { createAutomation, duplicate, type MatcherAddress, type MatcherEdit, withAutomationMatcher } from './edits.ts';
import { requireWorkspace } from '../../domain/workspaces.ts';

/**
 * CHANGED is taken out here because no handler is registered for it, and HANDLED_CHANNELS is built
 * from what remains.
 */
const { CHANGED: _pushed, ...C } = RPC_CHANNELS.automations;

export const HANDLED_CHANNELS = Object.values(C);

export function registerAutomationsHandlers(server: RpcServer, { sessionManager, platform }: HandlerDeps): void {
  server.handle(C.GET, (context, workspaceId) => {
    const file = readAutomations(workspaceId, platform.logger);
    // A missing file stays null for every caller. The check runs on each request, since the same
    // handler serves both kinds of caller.
    return file && !isOwnWindow(context) ? withoutAutomationSecrets(file) : file;
  });

  registerEdits(server, platform.logger, (root) => sessionManager.notifyConfigFileChange(root, 'automations.json'));

  server.handle(C.TEST, async (_context, payload) => {
    const { testAutomation } = await import('./try-out.ts');
    return testAutomation({ sessionManager, workspace: requireWorkspace(payload.workspaceId), payload });
  });

  server.handle(C.REPLAY, async (_context, workspaceId, automationId, eventName, retryId) => {
    const { replayAutomation } = await import('./try-out.ts');
    return replayAutomation(requireWorkspace(workspaceId), { automationId, eventName, retryId });
  });

  server.handle(C.GET_HISTORY, async (_context, workspaceId, automationId, limit) => {
    const { readOutcomes } = await import('../../engines/automation-history.ts');
    // Keeps the count between 1 and MAX_RUNS: no limit gives MAX_RUNS, 0 or a negative number
    // gives 1, and a larger number is cut to MAX_RUNS.
    const count = Math.min(Math.max(limit ?? MAX_RUNS, 1), MAX_RUNS);
    return readOutcomes(sessionManager.engine, requireWorkspace(workspaceId), automationId, count);
  });

  server.handle(C.GET_LAST_EXECUTED, (_context, workspaceId) => {
    const { rootPath } = requireWorkspace(workspaceId);
    // Runs that are still open are listed apart from the history, so both are needed to find the
    // latest start.
    const entries = [...readAutomationHistory(rootPath), ...listOpenRuns(rootPath)];
    const ran = entries.filter(({ ts, state }) => ts && state !== 'skipped');
    // Later pairs overwrite earlier ones in fromEntries, so the ascending sort leaves the newest
    // time per id: runs of one id at 5 and 9 give 9. Sorting the other way would report the
    // oldest.
    return Object.fromEntries(ran.toSorted((a, b) => a.ts - b.ts).map(({ id, ts }) => [id, ts]));
  });
}

/**
 * Returns null both for an unknown workspace and for one without a config file, where the other
 * handlers throw for an unknown workspace. A file that exists but cannot be read or is not an
 * object makes it throw.
 */
function readAutomations(workspaceId: string, logger: Logger): Record<string, unknown> | null {
  logger.info(`AUTOMATIONS_GET: Loading automations for workspace: ${workspaceId}`);
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) {
    logger.error(`AUTOMATIONS_GET: Workspace not found: ${workspaceId}`);
    return null;
  }
  const path = resolveAutomationsConfigPath(workspace.rootPath);
  if (!existsSync(path)) {
    logger.info(`AUTOMATIONS_GET: No automations.json found for workspace ${workspaceId}`);
    return null;
  }
  logger.info(`AUTOMATIONS_GET: Reading config from: ${path}`);
  try {
    const file = withOthers(workspace.rootPath, AUTOMATIONS_CONFIG_FILE, readJsonFileSync(path));
    // Thrown inside the try, so that it is logged below like a failed read and then reaches the
    // caller.
    if (!isRecord(file)) throw new Error(`${path} does not hold a JSON object`);
    const count = isRecord(file.automations) ? Object.keys(file.automations).length : 0;
    logger.info(`AUTOMATIONS_GET: Loaded ${count} event type(s) from ${path}`);
    return file;
  } catch (error) {
    logger.error('AUTOMATIONS_GET: Error loading automations:', error);
    throw error;
  }
}

/** The engine and the windows hear of an edit as of any other change of the file. */
function registerEdits(server: RpcServer, logger: Logger, fileChanged: (root: string) => void): void {
  // The change gets the matcher and returns the list that takes its place: one entry for a rename,
  // none for a delete. As the write is awaited first, a failed edit is not reported as a change.
  const edit = async (workspaceId: string, address: MatcherAddress, change: MatcherEdit) => {
    const { rootPath } = requireWorkspace(workspaceId);
    await withAutomationMatcher(rootPath, address, change);
    fileChanged(rootPath);
  };

  // A new matcher has no address yet, so this does not go through edit and has to report the
  // change itself.
  server.handle(C.CREATE, async (_context, workspaceId, eventName, matcher) => {
    const { rootPath } = requireWorkspace(workspaceId);
    await createAutomation(rootPath, eventName, { ...matcher });
    logger.info(`AUTOMATIONS_CREATE: added matcher under ${eventName} for workspace ${workspaceId}`);
    fileChanged(rootPath);
  });
  server.handle(C.RENAME, (_context, workspaceId, eventName, index, name, matcherId) =>
    edit(workspaceId, { eventName, index, matcherId }, (matcher) => [{ ...matcher, name: name.trim() }]),
  );
  // Only the off state is written as a value. Turning a matcher on sets undefined, which JSON
  // leaves out, instead of true.
  server.handle(C.SET_ENABLED, (_context, workspaceId, eventName, index, enabled, matcherId) =>
    edit(workspaceId, { eventName, index, matcherId }, (matcher) => [
      { ...matcher, enabled: enabled ? undefined : false },
    ]),
  );
  server.handle(C.DUPLICATE, (_context, workspaceId, eventName, index, matcherId) =>
    edit(workspaceId, { eventName, index, matcherId }, duplicate),
  );
  server.handle(C.DELETE, (_context, workspaceId, eventName, index, matcherId) =>
    edit(workspaceId, { eventName, index, matcherId }, () => []),
  );
}
