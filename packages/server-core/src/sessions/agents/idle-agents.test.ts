/*
 * Checks when resting agents have to give up their processes, by count and by time. The first test
 * plays real turns through an engine and records which agents were told to release. The other two
 * drive IdleAgents directly on a single session, passing times in where the clock matters.
 */
import { expect, test } from 'vitest';
import { createScriptedAgent, startEngine } from '../engine-fixture.ts';
import { createManagedSession } from '../records/managed-session.ts';
import type { ManagedSession } from '../types.ts';
import { IdleAgents } from './idle-agents.ts';

test('only the three agents that were used last keep their process, beside one at work', async () => {
  const goOn = Promise.withResolvers<void>();
  const begun = Promise.withResolvers<void>();
  const released = new Set<string>();
  const engine = await startEngine(async function* ({ message, agent }) {
    // A new turn puts the agent back to work, so an earlier release no longer counts. Each message
    // equals its chat's name, and the set therefore holds names.
    released.delete(message);
    agent.releaseIdleProcess = () => void released.add(message);
    if (message === 'slow') {
      begun.resolve();
      await goOn.promise;
    }
    yield { type: 'complete' };
  });
  const ids = new Map<string, string>();
  for (const name of ['slow', 'a', 'b', 'c', 'd']) {
    ids.set(name, (await engine.manager.createSession(engine.workspaceId, { name })).id);
  }
  const slow = engine.ask(ids.get('slow')!, 'slow');
  await begun.promise;
  for (const name of ['a', 'b', 'c', 'a', 'd']) await engine.ask(ids.get(name)!, name);
  // The slow agent is at work and takes none of the three places. The second 'a' moves it behind
  // 'b' and 'c', so when 'd' comes, 'b' is the one used longest ago.
  expect([...released]).toEqual(['b']);
  goOn.resolve();
  await slow;
  // Now resting, the slow agent takes a place itself. Of 'c', 'a' and 'd', the oldest is 'c'.
  expect([...released]).toEqual(['b', 'c']);
  for (const id of ids.values()) await engine.manager.deleteSession(id);
  await engine.close();
});

let isReleased: boolean;
function keepOne() {
  isReleased = false;
  const agent = { ...createScriptedAgent(() => []), releaseIdleProcess: () => void (isReleased = true) };
  const session = createManagedSession({ id: 'one' }, {} as ManagedSession['workspace'], { agent });
  return { session, idle: new IdleAgents(new Map([[session.id, session]])) };
}

test('that of a finished run keeps its process once somebody writes to it', () => {
  const { session, idle } = keepOne();
  idle.noteDone(session);
  // Must come after noteDone: being written to overrides the mark of a finished run.
  idle.noteExpected(session);
  idle.release();
  expect(isReleased).toBe(false);
});

test('the last one goes too after a quarter of an hour', () => {
  const { session, idle } = keepOne();
  // A lone agent is within the limit of three, so only its age can release it. Time starts at 0,
  // and the checks at 14 and 16 minutes lie on either side of the limit.
  idle.noteUse(session, 0);
  idle.release(14 * 60_000);
  expect(isReleased).toBe(false);
  idle.release(16 * 60_000);
  expect(isReleased).toBe(true);
});
