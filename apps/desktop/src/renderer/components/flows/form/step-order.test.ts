/*
 * Checks the layers for three graphs, with the uids of each layer joined into one string.
 */
import { expect, it } from 'vitest';
import { dependencyLayers } from './step-order.ts';

const stepsOf = (edges: Record<string, string[]>) =>
  Object.entries(edges).map(([uid, dependsOn]) => ({ uid, dependsOn }));
const DIAMOND = stepsOf({ a: [], b: ['a'], c: ['a'], d: ['b', 'c'] });

// In the loop, a is read first and stands at 0 while b is worked out, so b gets 1 and a gets 2.
it.each([
  ['a diamond', DIAMOND, ['a', 'bc', 'd']],
  ['no edges', stepsOf({ a: [], b: [] }), ['ab']],
  ['a loop', stepsOf({ a: ['b'], b: ['a'] }), ['b', 'a']],
])('finds the layers of %s', (_name, steps, layers) => {
  expect(dependencyLayers(steps).map((layer) => layer.map(({ uid }) => uid).join(''))).toEqual(layers);
});
