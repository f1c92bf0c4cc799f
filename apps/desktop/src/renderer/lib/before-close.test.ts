/*
 * Round one reads the file and registers the sending, round two empties the draft after the first
 * keeper has stored it again, so the empty draft is stored only in round three.
 */
import { expect, it } from 'vitest';
import { beforeClose, saveBeforeClose } from './before-close.ts';

it('stores the draft once more when its file was read, and its message left, only as the window closes', async () => {
  let draft = 'message';
  let stored = '';
  const stopSaving = beforeClose(() => {
    stored = draft;
    return true;
  });
  const stopReading = beforeClose(async () => {
    stopReading();
    const stopSending = beforeClose(async () => {
      stopSending();
      await Promise.resolve();
      draft = '';
      return true;
    });
    return true;
  });
  expect([await saveBeforeClose(), stored]).toEqual([true, '']);
  stopSaving();
});
