/*
 * Checks the search through the process tree on a made-up list, without starting or signalling any
 * process.
 */
import { expect, it } from 'vitest';
import { descendantsRunning } from './kill-shell.ts';

it('finds the command only among our own descendants', () => {
  const processes = [
    { pid: 10, parentPid: 1, command: 'velto' },
    { pid: 11, parentPid: 10, command: 'claude' },
    { pid: 12, parentPid: 11, command: 'bash -c npm run dev' },
    { pid: 13, parentPid: 12, command: 'npm run dev' },
    { pid: 20, parentPid: 1, command: 'bash' },
    { pid: 21, parentPid: 20, command: 'npm run dev' },
  ];
  // Process 21 runs the same command, but below 20, outside the tree of 10.
  expect(descendantsRunning(processes, 10, 'npm run dev')).toEqual([12, 13]);
});
