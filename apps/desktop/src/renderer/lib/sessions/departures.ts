/** For each chat, the newest message that may still wait for its files. */
const departures = new Map<string, Promise<void>>();

/** Messages leave in the order in which the user sent them, however long the files of one take. */
export function queueDeparture(chatId: string) {
  const { promise, resolve } = Promise.withResolvers<void>();
  const earlier = departures.get(chatId);
  departures.set(chatId, promise);
  const leaveQueue = () => {
    if (departures.get(chatId) === promise) departures.delete(chatId);
  };
  void promise.then(leaveQueue);
  // A message that gives up before its turn must not let the next one past those ahead of it.
  return { earlier, depart: () => resolve(earlier) };
}
