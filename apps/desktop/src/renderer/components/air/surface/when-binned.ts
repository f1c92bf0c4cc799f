/** How long ago, as a text's key and its count. */
export function whenBinned(deletedAt: number, now = Date.now()): { key: string; count: number } {
  const minutes = Math.max(0, Math.round((now - deletedAt) / 60_000));
  // Rounded from the rounded minutes: 59.5 minutes become 60, thus 1 hour, and 23.5 hours become
  // 24, thus 1 day.
  const hours = Math.round(minutes / 60);
  if (now - deletedAt < 60_000) return { key: 'air.trash.justNow', count: 0 };
  if (minutes < 60) return { key: 'air.trash.minutesAgo', count: minutes };
  if (hours < 24) return { key: 'air.trash.hoursAgo', count: hours };
  return { key: 'air.trash.daysAgo', count: Math.round(hours / 24) };
}
