/*
 * Runs onOwnClock against a stubbed desktopAPI whose connection mode comes from the row: a zone is
 * filled in only for a remote workspace, and only when the matcher has a cron and no zone yet.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { onOwnClock } from './own-clock.ts';

afterEach(() => void vi.unstubAllGlobals());

interface Schedule {
  cron?: string;
  timezone?: string;
}

const own = Intl.DateTimeFormat().resolvedOptions().timeZone;

it.each<[string, Schedule, string | undefined]>([
  ['remote', { cron: '0 8 * * *' }, own],
  ['remote', { cron: '0 8 * * *', timezone: 'Asia/Tokyo' }, 'Asia/Tokyo'],
  ['remote', { cron: undefined }, undefined],
  ['local', { cron: '0 8 * * *' }, undefined],
])('in a %s workspace %o runs in the zone %s', async (mode, matcher, zone) => {
  vi.stubGlobal('desktopAPI', { getTransportConnectionState: async () => ({ mode }) });
  expect((await onOwnClock(matcher)).timezone).toBe(zone);
});
