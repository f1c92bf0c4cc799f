/*
 * Checks how the texts in a tool's input are shortened against a given base.
 */
import { expect, it } from 'vitest';
import { formatToolInputPaths } from './display-paths.ts';

it('shortens paths as seen from the working directory', () => {
  const base = '/home/a/proj';
  const input = {
    file_path: '/home/a/proj/src/x.txt',
    path: base,
    target: '/home/a/project/y',
    source: '/tmp/z',
    command: 'cat "/home/a/proj/a b" /home/a/proj/c > /tmp/out',
    limit: 5,
  };
  // `/home/a/project/y` begins with the base's letters without lying in it, hence `../`; the base
  // itself stays absolute.
  expect(formatToolInputPaths(input, base)).toEqual({
    file_path: './src/x.txt',
    path: base,
    target: '../project/y',
    source: '/tmp/z',
    command: 'cat "./a b" ./c > /tmp/out',
    limit: 5,
  });
  expect(formatToolInputPaths(undefined)).toBeUndefined();
});
