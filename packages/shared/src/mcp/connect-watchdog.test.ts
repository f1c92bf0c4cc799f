import { expect, it } from 'vitest';
import { startLimits } from './connect-watchdog.ts';

it.each([
  ['node server.js', false],
  ['npx -y notes-server', true],
  [String.raw`C:\Tools\uvx.exe notes-server`, true],
  ['cmd /c npx notes-server', true],
])('lets "%s" fetch its program without a word: %s', (line, isPatient) => {
  const [command = '', ...args] = line.split(' ');
  expect(startLimits({ command, args }).idleMs > 60_000).toBe(isPatient);
});
