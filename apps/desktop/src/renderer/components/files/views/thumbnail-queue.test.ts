/*
 * Pins down the queue's limit, its order and what it forgets, using loads that the test settles by
 * hand or that fail at once.
 */
import { expect, test, vi } from 'vitest';
import { ThumbnailQueue } from './thumbnail-queue.ts';

test('six run at once, then the newest that is still wanted; a late answer is kept', async () => {
  const queue = new ThumbnailQueue();
  const running = new Map<string, (picture: string) => void>();
  const ask = (key: string) =>
    queue.request(
      key,
      () => new Promise((resolve) => running.set(key, resolve)),
      () => {},
    );
  // Six loads, a to f, start right away, while g, h and i wait.
  const withdraw = [...'abcdefghi'].map(ask);
  withdraw[0]!();
  withdraw[8]!();
  // The answer for a frees one slot. Since i was withdrawn, h is the newest still waiting and
  // starts before g; a is kept although its listener has gone.
  running.get('a')!('picture');
  await vi.waitFor(() => expect([...running.keys()].join('')).toBe('abcdefh'));
  expect(queue.peek('a')).toBe('picture');
});

test('only the last 300 are kept, failures among them', async () => {
  const queue = new ThumbnailQueue();
  const fail = () => Promise.reject(new Error('Unreadable'));
  // Counting from 0 to 300 makes 301 entries, one too many, so 0 is forgotten (undefined) while 1
  // remains as a failure (null).
  for (let index = 0; index <= 300; index++) await new Promise((resolve) => queue.request(`${index}`, fail, resolve));
  expect([queue.peek('0'), queue.peek('1')]).toEqual([undefined, null]);
});
