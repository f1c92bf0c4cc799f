/*
 * Runs a colleague's session on a scripted agent that notes, for each message, whether the
 * briefing came with it as context. The messages go one after another, because what each gets
 * depends on the chat before it.
 */
import { createColleague } from '@velto/shared/colleagues/storage';
import { MEMORY_CLEARED } from '@velto/shared/agent/backend/memory-notices';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished } from 'vitest';
import { startEngine } from '../engine-fixture.ts';

it('briefs a colleague again, once, whose memory was cleared', async () => {
  freshConfigFolder();
  const heard: [string, boolean | undefined][] = [];
  const engine = await startEngine(function* ({ message, context }) {
    // Gives undefined, not false, where a message has no context at all.
    heard.push([message, context?.includes('You are Ada. Reviews code')]);
    if (message === '/clear') yield MEMORY_CLEARED;
    else yield { type: 'text_complete', text: 'Fine' };
    yield { type: 'complete' };
  });
  onTestFinished(() => engine.close());
  const { manager, workspaceId } = engine;
  const colleague = createColleague(manager.getWorkspaces()[0]!.rootPath, { name: 'Ada', role: 'Reviews code' });
  const { id } = await manager.createSession(workspaceId, { colleagueId: colleague.id });
  // A command neither gets the briefing nor uses it up: "/review" goes without, "b" carries it,
  // "c" needs none.
  for (const message of ['a', '/clear', '/review', 'b', 'c']) await engine.ask(id, message);
  expect(heard).toEqual([
    ['a', undefined],
    ['/clear', undefined],
    ['/review', undefined],
    ['b', true],
    ['c', undefined],
  ]);
});
