/*
 * Sets up a temporary workspace with a session in it and runs the real pre-tool-use checks against
 * it. The shipped rules are copied into the application's permissions folder, which lies outside
 * the temporary root and is therefore shared by fixtures that exist at the same time. The mode is
 * kept per session id, and merged rules sit in a cache that is cleared whenever a rules file
 * changes here. Call dispose once at the end, since it deletes the files and the mode state.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { cleanupModeState, setPermissionMode } from '../../permissions/mode-manager.ts';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import { PermissionManager } from '../../permissions/permission-manager.ts';
import { getAppPermissionsDir, permissionsConfigCache } from '../../permissions/rules/permissions-config.ts';
import type { PermissionsConfigFile } from '../../permissions/rules/permissions-schema.ts';
import { runPreToolUseChecks, type PreToolUseCheckResult, type PreToolUseContext } from '../pre-tool-use.ts';

/**
 * Five levels up is the folder that holds both packages and apps, so moving this file breaks the
 * path.
 */
const SHIPPED_RULES = join(import.meta.dirname, '../../../../../apps/desktop/resources/permissions/default.json');

export interface SessionFixture {
  root: string;
  plans: string;
  permissionManager: PermissionManager;
  check(toolName: string, input?: Record<string, unknown>, more?: Partial<PreToolUseContext>): PreToolUseCheckResult;
  setMode(mode: PermissionMode): void;
  writeRules(file: PermissionsConfigFile, sourceSlug?: string): void;
  dispose(): void;
}

/** A session in a workspace of its own, under the rules that ship with the application. */
export function makeSessionFixture(): SessionFixture {
  const root = mkdtempSync(join(tmpdir(), 'velto-session-'));
  // The temporary folder's name is unique, which keeps the mode state of one fixture apart from
  // that of another.
  const sessionId = root;
  const [plans, data] = [join(root, 'sessions', 's', 'plans'), join(root, 'sessions', 's', 'data')];
  for (const folder of [plans, data, homedir(), getAppPermissionsDir()]) mkdirSync(folder, { recursive: true });
  const rules = join(getAppPermissionsDir(), 'default.json');
  copyFileSync(SHIPPED_RULES, rules);
  // Rules that were merged before the copy could otherwise still be in use.
  permissionsConfigCache.clear();
  const permissionManager = new PermissionManager({ workspaceId: 'ws', sessionId, workingDirectory: root });
  return {
    root,
    plans,
    permissionManager,
    // The mode is read at each call, so setMode affects the next check. Values in more come last
    // and replace the defaults; "github" is known but not active, for checks of inactive sources.
    check: (toolName, input = {}, more = {}) =>
      runPreToolUseChecks({
        toolName,
        input,
        sessionId,
        permissionMode: permissionManager.getPermissionMode(),
        workspaceRootPath: root,
        workspaceId: 'ws',
        plansFolderPath: plans,
        dataFolderPath: data,
        workingDirectory: root,
        activeSourceSlugs: ['linear', 'acme'],
        allSourceSlugs: ['linear', 'acme', 'github'],
        hasSourceActivation: true,
        permissionManager,
        ...more,
      }),
    setMode: (mode) => void setPermissionMode(sessionId, mode, { changedBy: 'user' }),
    writeRules(file, sourceSlug) {
      // With the slug "linear" the rules go to sources/linear/permissions.json, without one to the
      // root of the workspace.
      const folder = sourceSlug ? join(root, 'sources', sourceSlug) : root;
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'permissions.json'), JSON.stringify(file));
      permissionsConfigCache.clear();
    },
    dispose() {
      cleanupModeState(sessionId);
      rmSync(rules);
      permissionsConfigCache.clear();
      rmSync(root, { recursive: true });
    },
  };
}
