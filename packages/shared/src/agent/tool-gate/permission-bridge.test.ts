/*
 * Checks that `PermissionBridge` matches an answer to its question by the request id it made
 * itself, not by the id of the tool call.
 */
import { expect, it } from 'vitest';
import { quote } from '../../i18n/say.ts';
import { PermissionManager } from '../../permissions/permission-manager.ts';
import type { PermissionRequest } from '../../permissions/permission-request.ts';
import { PermissionBridge } from './permission-bridge.ts';

it('keeps the questions of two calls apart to which the model server gave one id', async () => {
  const asked: PermissionRequest[] = [];
  const permissionManager = new PermissionManager({ workspaceId: 'ws', sessionId: 's' });
  const getHandler = () => (request: PermissionRequest) => void asked.push(request);
  const bridge = new PermissionBridge({ permissionManager, getHandler, debug: () => {} });
  const ask = (command: string) =>
    bridge.ask({ toolUseId: 'call_0', toolName: 'Bash', command, description: quote<string>('').words });
  const answers = [ask('ls'), ask('rm a')];
  // `ask` reaches the handler synchronously, so both requests are here although neither promise
  // has settled.
  const [ls, rm] = asked;
  // The second question is answered first, so matching by order of arrival would swap the results.
  bridge.respondToPermission(rm!.requestId, false);
  bridge.respondToPermission(ls!.requestId, true);
  expect(await Promise.all(answers)).toEqual([true, false]);
});
