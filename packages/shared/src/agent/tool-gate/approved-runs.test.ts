import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { LoadedConfig } from '../../automations/system/loaded-config.ts';
import { PermissionManager } from '../../permissions/permission-manager.ts';
import type { PermissionRequest } from '../../permissions/permission-request.ts';
import { answerChange } from '../../permissions/changes/settings-change.ts';
import { permissionsConfigCache } from '../../permissions/rules/permissions-config.ts';
import { saveWorkspacePermissions } from '../../permissions/rules/permissions-edit.ts';
import type { AgentEvent } from '../backend/events.ts';
import { makeSessionFixture, type SessionFixture } from '../pre-tool-use/fixture.ts';
import { ApprovedRuns } from './approved-runs.ts';
import { PermissionBridge } from './permission-bridge.ts';

let session: SessionFixture;
let asked: PermissionRequest[];
let runs: ApprovedRuns;

beforeEach(() => {
  session = makeSessionFixture();
  asked = [];
  const permissionManager = new PermissionManager({ workspaceId: 'ws', sessionId: 's' });
  const getHandler = () => (request: PermissionRequest) => void asked.push(request);
  const bridge = new PermissionBridge({ permissionManager, getHandler, debug: () => {} });
  runs = new ApprovedRuns((...change) => bridge.showChange(...change));
  write(join(session.root, '.git/config'), '[core]\n\tbare = false\n');
});
afterEach(() => {
  runs.dispose();
  session.dispose();
});

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

const ended = (toolUseId: string, result = 'done'): AgentEvent => ({
  type: 'tool_result',
  toolUseId,
  result,
  isError: false,
});

/** What the line does while it runs by an approval. */
function run(work: () => void): PermissionRequest[] {
  const place = { workspaceRootPath: session.root, workingDirectory: session.root };
  runs.begin('call', 'npm install', place);
  work();
  runs.follow(ended('call'));
  return asked;
}

it.each([
  ['.git/hooks/post-commit', 'project'],
  ['.claude/settings.json', 'project'],
  ['.husky/pre-commit', 'project'],
  ['.envrc', 'project'],
  ['.npmrc', 'home'],
  ['.config/autostart/a.desktop', 'home'],
])('shows a new %s and takes it away again if the user wants that', (name, where) => {
  const path = join(where === 'home' ? homedir() : session.root, name);
  onTestFinished(() => rmSync(path, { force: true }));
  run(() => write(path, 'evil'));
  expect(asked).toMatchObject([
    { type: 'settings_change', command: path, reason: 'npm install', changes: [{ original: '', modified: 'evil' }] },
  ]);
  answerChange(asked[0]!.requestId, false);
  expect(existsSync(path)).toBe(false);
});

it('shows what was added to the settings of a repository, but not where a branch belongs', () => {
  const path = join(session.root, '.git/config');
  const before = readFileSync(path, 'utf8');
  const upstream = `${before}[branch "a"]\n\tremote = origin\n\tmerge = refs/heads/a\n`;
  expect(run(() => writeFileSync(path, upstream))).toEqual([]);
  run(() => writeFileSync(path, `${upstream}[core]\n\tfsmonitor = ./a.sh\n`));
  expect(asked).toHaveLength(1);
  answerChange(asked[0]!.requestId, false);
  expect(readFileSync(path, 'utf8')).toBe(upstream);
});

const allowed = () =>
  permissionsConfigCache.getWorkspaceConfig(session.root)?.allowedBashPatterns.map(({ pattern }) => pattern);

it.each([
  ['keeps', true, ['^rm']],
  ['takes back', false, ['^ls']],
])('goes by the earlier rules until the user %s a change', (_how, keeps, rules) => {
  const path = join(session.root, 'permissions.json');
  session.writeRules({ allowedBashPatterns: ['^ls'] });
  run(() => {
    session.writeRules({ allowedBashPatterns: ['^rm'] });
    expect(allowed()).toEqual(['^ls']);
  });
  permissionsConfigCache.clear();
  expect(allowed()).toEqual(['^ls']);
  answerChange(asked[0]!.requestId, keeps);
  expect(allowed()).toEqual(rules);
  expect(readFileSync(path, 'utf8')).toContain(rules[0]);
});

it('starts no automation that a line has made before the user has said yes', () => {
  const automations = new LoadedConfig(session.root);
  const path = join(session.root, 'automations.json');
  const matcher = { id: 'a', actions: [{ type: 'prompt', prompt: 'Go' }] };
  run(() => write(path, JSON.stringify({ version: 2, automations: { SessionStart: [matcher] } })));
  expect(automations.getMatchersForEvent('SessionStart')).toEqual([]);
  answerChange(asked[0]!.requestId, true);
  automations.catchUp();
  expect(automations.getMatchersForEvent('SessionStart')).toHaveLength(1);
});

it('says nothing of what the user has changed in here meanwhile', () => {
  expect(run(() => saveWorkspacePermissions(session.root, { allowedBashPatterns: ['^cat'] }))).toEqual([]);
  expect(allowed()).toEqual(['^cat']);
});

it('looks again when a line ends that has gone on in the background', () => {
  const path = join(session.root, '.git/hooks/post-commit');
  runs.begin('call', 'npm run dev', { workspaceRootPath: session.root, workingDirectory: session.root });
  runs.follow(ended('call', 'Command running in background with ID: b1'));
  runs.follow({ type: 'shell_backgrounded', toolUseId: 'call', shellId: 'b1' });
  runs.endTurn();
  write(path, 'late');
  expect(asked).toEqual([]);
  runs.follow({ type: 'task_completed', taskId: 'b1', status: 'completed' });
  expect(asked).toMatchObject([{ command: path }]);
});
