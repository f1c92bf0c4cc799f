/*
 * Runs decideToolCall on calls from a session in ask mode, with a host whose permission handler
 * notes down each question and refuses it at once. The list of noted questions thus shows whether
 * the user was asked and about what, and a call that goes on proves that no question was raised.
 * Each test starts its own host, and the fixture's folder goes when the test ends.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PermissionRequest } from '../../../permissions/permission-request.ts';
import { getSessionPath } from '../../../sessions/paths.ts';
import { PrerequisiteManager } from '../../managers/prerequisite-manager.ts';
import { SourceManager } from '../../managers/source-manager.ts';
import { makeSessionFixture } from '../../pre-tool-use/fixture.ts';
import type { ToolHookHost } from '../../tool-gate/check-context.ts';
import { PermissionBridge } from '../../tool-gate/permission-bridge.ts';
import type { PreToolUseInput } from '../sdk-types.ts';
import { decideToolCall } from './tool-hook.ts';

function startHost() {
  const session = makeSessionFixture();
  onTestFinished(() => session.dispose());
  session.setMode('ask');
  const { root, permissionManager } = session;
  const asked: PermissionRequest[] = [];
  // The handler answers through the bridge that is declared below it. That works because it runs
  // only when a question is asked, and by then the bridge exists.
  const getHandler = () => (request: PermissionRequest) => {
    asked.push(request);
    permissions.respondToPermission(request.requestId, false);
  };
  const permissions = new PermissionBridge({ permissionManager, getHandler, debug: () => {} });
  // The cast hides that only some members of a host are here. A Read call also needs
  // prerequisiteManager, so the picture test adds it.
  const host = {
    sessionId: root,
    session: { id: root, workingDirectory: root },
    workspace: { id: 'ws', rootPath: root },
    workingDirectory: root,
    sourceManager: new SourceManager(),
    permissionManager,
    permissions,
    emitAutomationEvent: async () => {},
    debug: () => {},
  } as unknown as ToolHookHost;
  const run = (command: string, folder: string) => {
    const call = { tool_name: 'Bash', tool_use_id: 'id', tool_input: { command }, cwd: join(root, folder) };
    return decideToolCall(call as PreToolUseInput, host);
  };
  return { run, root, asked, permissionManager, host };
}

test('a question about a command names its folder once the shell has left that of the chat', async () => {
  const { run, root, asked } = startHost();
  // The session's working directory is root, so '' is the usual folder and gives undefined, while
  // 'src' is named in full.
  for (const folder of ['', 'src']) await run('rm -r build', folder);
  expect(asked.map(({ folder }) => folder)).toEqual([undefined, join(root, 'src')]);
});

test('a program that was allowed for good asks about the files of the folder where the shell has gone', async () => {
  const { run, asked, permissionManager } = startHost();
  permissionManager.whitelistCommand('tee');
  for (const folder of ['', 'src', '.git']) await run('pwd | tee config', folder);
  // All three runs send the same command, so a single entry means that two of the folders raised
  // no question.
  expect(asked.map(({ command }) => command)).toEqual(['pwd | tee config']);
});

test('no command that is meant for a folder that has gone runs in the folder of the chat', async () => {
  const { run, root, host } = startHost();
  // The helper joins its folder to root, so the session's own path has to be made relative first.
  const own = relative(root, getSessionPath(root, host.sessionId));
  expect(await run('ls', own)).toEqual({ continue: true });
  // From here on the chosen folder doesn't exist. Only a call from the session's own folder is
  // then blocked; one from 'src' still goes on.
  host.session!.workingDirectory = '/on/a/drive';
  expect(JSON.stringify(await run('ls', own))).toContain('Directory not found: /on/a/drive');
  expect(await run('ls', 'src')).toEqual({ continue: true });
});

test('a picture is looked at only once it may be read', async () => {
  const { root, host, asked } = startHost();
  const path = join(root, 'large.png');
  writeFileSync(path, '');
  // This pads the empty file to 8,388,608 bytes. It holds no real picture, and the mock stands in
  // for the resizing.
  truncateSync(path, 2 ** 23);
  const onImageResize = vi.fn(async () => 'small.png');
  Object.assign(host, { onImageResize, prerequisiteManager: new PrerequisiteManager(root) });
  const read = (file_path: string) =>
    decideToolCall({ tool_name: 'Read', tool_use_id: 'id', tool_input: { file_path } } as PreToolUseInput, host);
  // Under Windows a path with two leading slashes, as the first read has it, means a network
  // share.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await read(`/${path}`)).toMatchObject({ reason: 'User denied permission' });
  // One question and no resizing: the refusal ended the call before the file was looked at.
  expect([asked.length, onImageResize.mock.calls.length]).toEqual([1, 0]);
  expect(await read(path)).toMatchObject({ hookSpecificOutput: { updatedInput: { file_path: 'small.png' } } });
});
