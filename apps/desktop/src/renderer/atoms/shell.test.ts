/*
 * Checks that the project filter gives back the chosen id only while the workspace's list holds a
 * project with that id.
 */
import type { LoadedProject } from '@velto/shared/projects/types';
import { createStore } from 'jotai';
import { expect, test } from 'vitest';
import { projectLists } from './entities/workspace-entities.ts';
import { windowWorkspaceIdAtom } from './sessions/sessions.ts';
import { scopedProjectIdAtom } from './shell.ts';

test('the list of chats is no longer narrowed to a project that another window has deleted', () => {
  const store = createStore();
  store.set(windowWorkspaceIdAtom, 'w');
  void store.set(projectLists('w'), [{ config: { id: 'p' } } as LoadedProject]);
  store.set(scopedProjectIdAtom, 'p');
  expect(store.get(scopedProjectIdAtom)).toBe('p');
  // Nothing resets the choice here; the read finds no such project and falls back to null.
  void store.set(projectLists('w'), []);
  expect(store.get(scopedProjectIdAtom)).toBeNull();
});
