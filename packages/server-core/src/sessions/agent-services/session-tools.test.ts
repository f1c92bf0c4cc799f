import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getSessionToolDefs, getToolDefsAsJsonSchema } from '@velto/session-tools-core/tool-defs';
import { attachSessionSelfManagementBindings, createClaudeContext } from '@velto/shared/agent/session-tools/index';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { startEngine, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;
let own: string;
let other: string;

beforeEach(async () => {
  freshConfigFolder();
  engine = await startEngine(({ message, attachments = [] }) => [
    { type: 'text_complete', text: ['Re:', message, ...attachments.map(({ storedPath }) => storedPath)].join(' ') },
    { type: 'complete' },
  ]);
  const { manager, workspaceId } = engine;
  own = (await manager.createSession(workspaceId, { name: 'Own' })).id;
  other = (await manager.createSession(workspaceId, { name: 'Other' })).id;
  await manager.warmSession(own);
});
afterEach(() => engine.close());

/** Calls a tool as the agent of the first session would. */
async function use(name: string, args: object = {}): Promise<string> {
  const { rootPath } = engine.manager.getWorkspaces()[0]!;
  const callbacks = getSessionScopedToolCallbacks(own);
  const context = createClaudeContext({
    sessionId: own,
    workspacePath: rootPath,
    onPlanSubmitted: (path) => engine.agents[0]!.onPlanSubmitted?.(path),
    onAuthRequest: () => {},
    onQuestionAsked: callbacks?.onQuestionAsked,
  });
  attachSessionSelfManagementBindings(context, own);
  const definition = getSessionToolDefs().find((entry) => entry.name === name)!;
  const result = await definition.handler!(context, definition.inputSchema.parse(args) as Record<string, unknown>);
  return result.content[0]!.text;
}

describe('what an agent can do with sessions', () => {
  it('changes labels and open statuses, its own and others', async () => {
    expect(await use('set_session_status', { status: 'Needs Review' })).toContain('Status set to "needs-review"');
    expect(await use('set_session_status', { status: 'done' })).toContain('Refusing to set the closed status');
    expect(await use('set_session_status', { status: 'nonsense' })).toContain('Unknown status');
    expect(await use('set_session_labels', { labels: ['nonsense'] })).toContain('Labels rejected');
    expect(await use('set_session_labels', { sessionId: 'made-up', labels: [] })).toContain('made-up not found');
    expect(engine.manager.getSessions().find(({ id }) => id === own)!.sessionStatus).toBe('needs-review');
  });

  it('finds other sessions and writes to them without waiting for their answer', async () => {
    expect(JSON.parse(await use('list_sessions', { search: 'oth' }))).toMatchObject({ total: 1, returned: 1 });
    expect(JSON.parse(await use('list_sessions', { status: 'todo' }))).toMatchObject({ total: 2 });
    expect(JSON.parse(await use('get_session_info'))).toMatchObject({ id: own, name: 'Own', isActive: true });
    expect(await use('send_agent_message', { sessionId: own, message: 'Hi' })).toContain('your own session');
    const path = join(engine.manager.getWorkspaces()[0]!.rootPath, 'notes.txt');
    writeFileSync(path, 'For you');
    const letter = { sessionId: other, message: 'Hi', attachments: [{ path }] };
    expect(await use('send_agent_message', letter)).toContain('Message delivered');
    const { text } = await engine.heard('text_complete', other);
    expect(text).toContain(`[Message from session "${own}" (Own)]`);
    // The agent can only read what it is told the place of.
    expect(text).toContain('notes.txt');
  });

  it('submits a plan only once its file exists', async () => {
    const planPath = join(homedir(), 'submitted.md');
    expect(await use('SubmitPlan', { planPath })).toContain('Plan file not found');
    writeFileSync(planPath, '# Plan');
    await use('SubmitPlan', { planPath });
    expect((await engine.heard('plan_submitted', own)).message.content).toBe('# Plan');
  });
});

it('spawns a session that may do no more than its parent', async () => {
  const { spawnSessionFn } = getSessionScopedToolCallbacks(own)!;
  const spawn = spawnSessionFn ?? engine.agents[0]!.onSpawnSession!;
  engine.manager.setSessionPermissionMode(own, 'safe');
  const { sessionId } = (await spawn({
    prompt: 'Look around',
    permissionMode: 'allow-all',
    labels: ['Priority::3'],
  })) as { sessionId: string };
  await engine.heard('complete', sessionId);
  const child = engine.manager.getSessions().find(({ id }) => id === sessionId)!;
  expect(child).toMatchObject({ permissionMode: 'safe', parentSessionId: own, labels: ['priority::3'] });
});

it('describes every tool to models that read plain schemas', () => {
  for (const { name, description, inputSchema } of getToolDefsAsJsonSchema({ prefix: 'mcp__session__' })) {
    expect(name).toMatch(/^mcp__session__\w+$/);
    expect(description.length).toBeGreaterThan(20);
    expect(inputSchema).toMatchObject({ type: 'object', properties: expect.any(Object) });
  }
});
