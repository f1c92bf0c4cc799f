/*
 * Runs a lane against simulated lines under fake timers and checks how much it puts on its way, in
 * which order rows complete and when receiving fails. The callback given to the lane plays the
 * other side: a piece counts as taken when its promise settles, and the lane learns nothing else
 * about the line.
 */
import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FileLane } from './file-lane.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['a slow line is free again in a second', 100_000, 50, 1000],
  ['a quick line is filled, however far it goes', 10_000_000, 300, 5000],
])('%s', async (_name, bytesPerSecond, answerMs, longestMs) => {
  let freeAt = Date.now();
  let longestQueue = 0;
  const arrived: string[] = [];
  // The default turns the end mark, which comes without a piece, into an empty text, and the loop
  // below waits for that.
  const lane = new FileLane((piece = '') => {
    // A piece starts when the line is free: 32,768 characters at 100,000 a second occupy it for
    // about 328 ms.
    freeAt = Math.max(freeAt, Date.now()) + (piece.length / bytesPerSecond) * 1000;
    longestQueue = Math.max(longestQueue, freeAt - Date.now());
    return new Promise<void>((resolve) =>
      setTimeout(() => resolve(void arrived.push(piece)), freeAt - Date.now() + answerMs),
    );
  }, vi.fn());
  const start = Date.now();
  const file = 'x'.repeat(20_000_000);
  lane.send(file, 'files');
  while (arrived.at(-1) !== '') await vi.advanceTimersToNextTimerAsync();
  expect(arrived.join('')).toBe(file);
  expect(longestQueue).toBeLessThan(longestMs);
  expect(Date.now() - start).toBeLessThan((file.length / bytesPerSecond) * 1000 * 1.2 + 5000);
});

test('rows take turns, and each keeps its order', async () => {
  const arrived: string[] = [];
  const lane = new FileLane(async (piece, row) => piece ?? arrived.push(row), vi.fn());
  const long = 'x'.repeat(1_000_000);
  const sent = [lane.send(long, 'first'), lane.send(long.slice(9e5), 'second'), lane.send('', 'first')];
  expect(lane.send('', 'third')).toBeUndefined();
  await Promise.all(sent);
  // Only end marks are recorded. The second row has a tenth of the text and completes first, while
  // the empty message waits behind the long one of its own row.
  expect(arrived).toEqual(['second', 'first', 'first']);
});

test('what is unfinished may not grow without end, in one row or in many', () => {
  const lane = new FileLane(vi.fn(), vi.fn());
  lane.receive('x'.repeat(MAX_MESSAGE_BYTES), 'files');
  expect(() => lane.receive('x', 'others')).toThrow('too large');
  expect(() => lane.receive('x', 'files')).toThrow('too large');
  // The failed call had already dropped what this row held, so the next piece begins a new
  // message.
  lane.receive('next', 'files');
  expect(lane.receive(undefined, 'files')).toBe('next');
});
