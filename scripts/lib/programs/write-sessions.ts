// Writes 20 sessions at once until it is killed, and names every message on its output once it is on disk.
import { writeSync } from 'node:fs';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import { getOrCreateSessionById, loadSession, updateSessionMetadata } from '@velto/shared/sessions/storage';
import type { StoredMessage } from '@velto/shared/sessions/types';

const root = process.argv[2]!;
writeSync(1, 'writing\n');
// The writers loop without end, so this settles only when one of them fails.
await Promise.all(Array.from({ length: 20 }, (_, index) => writeSession(`trial-${index}`)));

async function writeSession(id: string): Promise<never> {
  await getOrCreateSessionById(root, id);
  const session = loadSession(root, id)!;
  // Goes on from the number of stored messages, so a new start on the same folder continues the
  // count.
  for (let number = session.messages.length; ; number++) {
    const content = `${number} `.repeat(200 + Math.random() * 2000);
    const message: StoredMessage = { id: `m${number}`, type: 'user', content, timestamp: number };
    // A new array each time, because the queue is given a shallow copy that would share an array
    // changed in place.
    session.messages = [...session.messages, message];
    sessionPersistenceQueue.enqueue({ ...session });
    // Every fifth message, from number 4 on, is followed by a change of the header instead of a
    // flush, while it is still queued.
    if (number % 5 === 4) await updateSessionMetadata(root, id, { labels: [`count::${number}`] });
    else await sessionPersistenceQueue.flush(id);
    // Names the count, not the id: after m0 it is 1.
    writeSync(1, `${id} ${number + 1}\n`);
  }
}
