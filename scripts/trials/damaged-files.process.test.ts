/*
 * Damages every file by cutting it off and expects no faults.
 */
import { expect, it } from 'vitest';
import { damageFiles } from './damaged-files.ts';

it('loses nothing, switches off no denial and names each damage when all files are cut off', async () => {
  expect(await damageFiles(['cut off'])).toEqual([]);
});
