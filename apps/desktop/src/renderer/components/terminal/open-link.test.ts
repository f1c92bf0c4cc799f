/*
 * Answers the question through the shared slot and expects openUrl once after a yes and not at all
 * after a no.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { confirmSlot } from '../ui/confirm.ts';
import { openLink } from './open-link.ts';

afterEach(() => void vi.unstubAllGlobals());

it.each([true, false])('opens a link of a terminal only after a yes: %s', async (answer) => {
  const openUrl = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { openUrl });
  // Not awaited yet, since it waits for the answer given next.
  const opening = openLink('https://a.example/');
  confirmSlot.settle(answer);
  await opening;
  expect(openUrl).toHaveBeenCalledTimes(Number(answer));
});
