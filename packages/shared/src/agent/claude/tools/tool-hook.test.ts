import { expect, onTestFinished, test } from 'vitest';
import { join } from 'node:path';
import type { PermissionRequest } from '../../../permissions/permission-request.ts';
import { makeSessionFixture } from '../../pre-tool-use/fixture.ts';
import type { ToolHookHost } from '../../tool-gate/check-context.ts';
import { PermissionBridge } from '../../tool-gate/permission-bridge.ts';
import type { PreToolUseInput } from '../sdk-types.ts';
import { decideToolCall } from './tool-hook.ts';

test('a question about a command names its folder once the shell has left that of the chat', async () => {
  const session = makeSessionFixture();
  onTestFinished(() => session.dispose());
  session.setMode('ask');
  const { root, permissionManager } = session;
  const asked: PermissionRequest[] = [];
  const getHandler = () => (request: PermissionRequest) => {
    asked.push(request);
    permissions.respondToPermission(request.requestId, false);
  };
  const permissions = new PermissionBridge({ permissionManager, getHandler, debug: () => {} });
  const host = {
    sessionId: root,
    session: { id: root, workingDirectory: root },
    workspace: { id: 'ws', rootPath: root },
    workingDirectory: root,
    sourceManager: { getActiveSlugs: () => new Set(), getAllSources: () => [] },
    permissionManager,
    permissions,
    debug: () => {},
  } as unknown as ToolHookHost;
  const call = { tool_name: 'Bash', tool_use_id: 'id', tool_input: { command: 'rm -r build' } };
  for (const cwd of [root, join(root, 'src')]) await decideToolCall({ ...call, cwd } as PreToolUseInput, host);
  expect(asked.map(({ folder }) => folder)).toEqual([undefined, join(root, 'src')]);
});
