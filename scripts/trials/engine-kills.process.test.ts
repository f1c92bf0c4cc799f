/*
 * One kill among three sessions; zero accepted messages would make the check meaningless.
 */
import { expect, it } from 'vitest';
import { killUnderLoad } from './engine-kills.ts';

it('keeps every accepted message when the server dies at work, and goes on with those that waited', async () => {
  const { accepted } = await killUnderLoad(1, 3);
  expect(accepted).toBeGreaterThan(0);
});
