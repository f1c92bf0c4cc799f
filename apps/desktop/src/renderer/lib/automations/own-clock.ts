import { desktopApi } from '../desktop-api.ts';

/**
 * Keeps the hours of a new schedule those of the user, who was told or chose them here: the server of a remote workspace
 * would read them on its own clock. On this machine a schedule without a zone follows the user on journeys.
 */
export async function onOwnClock<T extends { cron?: string; timezone?: string }>(matcher: T): Promise<T> {
  if (!matcher.cron || matcher.timezone) return matcher;
  const { mode } = await desktopApi().getTransportConnectionState();
  if (mode !== 'remote') return matcher;
  return { ...matcher, timezone: Intl.DateTimeFormat().resolvedOptions().timeZone };
}
