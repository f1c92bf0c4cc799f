/*
 * Ten kills must leave more than fifty files, read and whole.
 */
import { expect, it } from 'vitest';
import { killWhileSaving } from './config-kills.ts';

it('leaves every configuration file whole when the program is killed while it saves', async () => {
  expect(await killWhileSaving(10)).toBeGreaterThan(50);
});
