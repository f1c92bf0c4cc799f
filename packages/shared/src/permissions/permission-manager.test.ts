/*
 * Runs the permission manager against a fresh session fixture per test and checks command parsing,
 * the answers in each mode and the life of remembered approvals.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeSessionFixture, type SessionFixture } from '../agent/pre-tool-use/fixture.ts';

let session: SessionFixture;
beforeEach(() => (session = makeSessionFixture()));
afterEach(() => session.dispose());

// Each row gives the command, the expected base command and whether it is dangerous. A leading
// sudo is skipped, but only as a plain prefix: with an option after it, the option counts as the
// base. Case is kept in the base yet ignored when judging danger, and an environment assignment in
// front counts as the base itself.
it.each([
  ['  sudo rm -rf /tmp/x', 'rm', true],
  ['sudo ls', 'ls', false],
  ['sudo', 'sudo', true],
  ['RM file', 'RM', true],
  ['git  Rebase -i HEAD~3', 'git', true],
  ['git -C repo push', 'git', false],
  ['FOO=1 rm -rf x', 'FOO=1', false],
  ['ls|wc -l', 'ls|wc', false],
  ['sudo -u bob ls', '-u', false],
  ['', '', false],
])('takes %j apart', (command, base, isDangerous) => {
  const { permissionManager: manager } = session;
  expect([manager.getBaseCommand(command), manager.isDangerousCommand(command)]).toEqual([base, isDangerous]);
});

it('answers for its session in each mode', () => {
  const { permissionManager: manager } = session;
  // Null here only means that this check has nothing to say outside 'safe'; in 'ask' the same kind
  // of command is caught by `requiresBashPermission`.
  expect(manager.checkBashCommand('rm -rf /')).toBeNull();
  expect([manager.requiresBashPermission('rm x'), manager.requiresBashPermission('ls')]).toEqual([true, false]);
  manager.setPermissionMode('safe');
  expect(manager.checkBashCommand('rm -rf /')).toContain('not in the read-only allowlist');
  expect(manager.evaluateToolCall('Read', {})).toEqual({ allowed: true });
  expect(manager.evaluateToolCall('Write', { file_path: '/a' }).allowed).toBe(false);
  expect(manager.requiresBashPermission('rm x')).toBe(false);
  expect([manager.isApiEndpointAllowed('get', '/a'), manager.isApiEndpointAllowed('POST')]).toEqual([true, false]);
});

it('forgets its approvals, but not in the copies that were taken', () => {
  const { permissionManager: manager } = session;
  // The host comes without scheme, port and path, and the lookup below finds it in lower case.
  const host = manager.extractDomainFromNetworkCommand('curl https://Build-Server:8443/x')!;
  manager.whitelistDomain(host);
  manager.whitelistCommand('Write');
  const copy = manager.getWhitelistedCommands();
  expect([manager.isDomainWhitelisted('build-server'), manager.isCommandWhitelisted('WRITE')]).toEqual([true, true]);
  manager.clearWhitelists();
  expect([manager.getWhitelistedCommands().size, manager.getWhitelistedDomains().size, copy.size]).toEqual([0, 0, 1]);
});
