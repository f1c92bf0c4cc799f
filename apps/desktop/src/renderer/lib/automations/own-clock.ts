import { desktopApi } from '../desktop-api.ts';

interface Schedule {
  cron?: unknown;
  timezone?: unknown;
}

/** For a schedule that goes to a server elsewhere, which would read its hours on a clock of its own. */
export const keepOwnZone = <T extends Schedule>(matcher: T): T =>
  matcher.cron && !matcher.timezone
    ? { ...matcher, timezone: Intl.DateTimeFormat().resolvedOptions().timeZone }
    : matcher;

/**
 * Keeps the hours of a new schedule those of the user, who was told or chose them here. On this machine a schedule
 * without a zone follows the user on journeys.
 */
export async function onOwnClock<T extends Schedule>(matcher: T): Promise<T> {
  const { mode } = await desktopApi().getTransportConnectionState();
  return mode === 'remote' ? keepOwnZone(matcher) : matcher;
}
