/*
 * Checks how chats are counted by status and by label on a small tree of labels, with plain data
 * and without atoms or React.
 */
import { expect, test } from 'vitest';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { countSessions } from './use-session-counts.ts';

test('a chat counts once for each label above its own', () => {
  const bug = { id: 'bug', name: 'Bug', children: [{ id: 'crash', name: 'Crash' }] };
  const labels = [{ id: 'work', name: 'Work', children: [bug, { id: 'docs', name: 'Docs' }] }];
  const session = (...entries: string[]) => ({ labels: entries }) as SessionMeta;
  const counts = countSessions([session('crash::3', 'docs'), session('bug'), session('gone')], labels);
  expect(Object.fromEntries(counts)).toEqual({
    'state:todo': 3,
    'label:work': 2,
    'label:bug': 2,
    'label:crash': 1,
    'label:docs': 1,
    'label:gone': 1,
  });
});
