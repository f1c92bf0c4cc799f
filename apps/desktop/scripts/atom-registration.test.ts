/*
 * Runs the code that registerAtoms returns as a function body, and checks that a second run under
 * the same module name gets the first run's atoms.
 */
import { compileFunction } from 'node:vm';
import { atom, createStore } from 'jotai';
import { atomFamily } from 'jotai-family';
import { expect, it } from 'vitest';
import { registerAtom } from '../src/renderer/lib/page-setup/atom-cache.ts';
import { registerAtoms } from './atom-registration.ts';

/**
 * The text outside ASCII stands before the atoms, so offsets counted in bytes would cut their
 * calls wrongly.
 */
const MODULE = `
  const greeting = 'Grüße 👋';
  const count = atom(0);
  const drafts = atomFamily(() => atom(''));
  const makeOne = () => atom(greeting);
`;

function runModule(name: string) {
  // A function body can't hold an import, so the appended one gives way to the return, and
  // __registerAtom arrives as a parameter.
  const code = registerAtoms(MODULE, name).replace(/^import .*/m, 'return { count, drafts, makeOne };');
  return compileFunction(code, ['atom', 'atomFamily', '__registerAtom'])(atom, atomFamily, registerAtom);
}

it('gives a module that runs again the atoms it had, under their names', () => {
  const store = createStore();
  const first = runModule('reloaded.ts');
  store.set(first.count, 3);
  store.set(first.drafts('chat'), 'Hello');

  const { count, drafts, makeOne } = runModule('reloaded.ts');
  expect([store.get(count), store.get(drafts('chat'))]).toEqual([3, 'Hello']);
  expect([count.debugLabel, drafts('chat').debugLabel]).toEqual(['count', 'drafts(chat)']);
  expect(makeOne()).not.toBe(makeOne());
  expect(store.get(runModule('another.ts').count)).toBe(0);
});
