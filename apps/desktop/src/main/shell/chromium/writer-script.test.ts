import { afterEach, expect, it, vi } from 'vitest';
import followWriter from './writer-script.js';

afterEach(() => vi.unstubAllGlobals());

const letter = { type: 'keydown', key: 'a', target: { selectionStart: 0 } };
const PAUSE = 1000;

it.each<[string, (number | { type: string; [key: string]: unknown })[], boolean]>([
  ['in mid-word', [letter], true],
  ['again, before the next letter', [letter, PAUSE, { type: 'focus' }], true],
  ['after a pause', [letter, PAUSE], false],
  ['by keys that only the system sees', [letter, 350], false],
  ['after sending the text', [letter, { ...letter, key: 'Enter' }], false],
  ['by the keys that change windows', [letter, { ...letter, key: 'Alt', altKey: true }], false],
  ['by a key on a button', [{ ...letter, key: ' ', target: {} }], false],
  ['by the mouse', [letter, { type: 'pointermove' }], false],
])('tells who is interrupted from who leaves: %s', (_case, steps, expected) => {
  const listeners = new Map<string, (event: object) => void>();
  let now = 0;
  vi.stubGlobal('performance', { now: () => now });
  vi.stubGlobal('addEventListener', listeners.set.bind(listeners));
  const isWriting = followWriter();
  for (const step of steps) {
    if (typeof step === 'number') now += step;
    else listeners.get(step.type)!(step);
  }
  expect(isWriting()).toBe(expected);
});
