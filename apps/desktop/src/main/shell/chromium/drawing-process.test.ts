/*
 * Checks when DrawingProcess ends the process and when it counts as busy, with a false clock and a
 * false browser.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { DrawingProcess } from './drawing-process.ts';

it('is ended twice, so that the browser keeps its graphics card, and again after a long time', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const send = vi.fn<() => Promise<void>>().mockResolvedValue();
  const drawing = new DrawingProcess(send);
  const start = Date.now();
  const endAt = (minute: number) => {
    vi.setSystemTime(start + minute * 60_000);
    const mayAgain = drawing.end();
    return [send.mock.calls.length, mayAgain];
  };
  // At minute 100 both ends are younger than two hours, so nothing is sent; at 170 both are
  // forgotten.
  expect([endAt(0), endAt(30), endAt(31), endAt(100), endAt(170)]).toEqual([
    [1, true],
    [2, false],
    [2, false],
    [2, false],
    [3, true],
  ]);
  // 0.05 minutes are 3 seconds, less than the 4 that must lie between two ends.
  expect(endAt(170.05), 'another window asks for the same end').toEqual([3, true]);
});

it.each([
  ['it has a tenth of a busy machine', 5.02, true],
  ['no frame is wanted', 5, false],
])('when %s, it has worked for %s s and is busy: %s', async (_name, later, isBusy) => {
  // The work is 0.02 s or none, against a limit of 0.005 s.
  const times = [5, later];
  const send = async () => ({
    processInfo: [
      { type: 'browser', cpuTime: performance.now() },
      { type: 'GPU', cpuTime: times.shift()! },
    ],
  });
  expect(await new DrawingProcess(send).isBusy()).toBe(isBusy);
});
