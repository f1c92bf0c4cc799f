// Loaded ahead of the application: at SIGUSR2 it writes down where each timer that still waits was started.
import { createHook } from 'node:async_hooks';
import { renameSync, writeFileSync } from 'node:fs';

const waiting = new Map();
const OURS = /(?:packages|apps|\.cache)\/[^)\n]+/;

function whereStarted() {
  const frames = new Error().stack.split('\n').filter((frame) => !/timer-probe|node_modules/.test(frame));
  return OURS.exec(frames.join('\n'))?.[0] ?? 'a library';
}

createHook({
  init: (id, type) => void (type === 'Timeout' && waiting.set(id, whereStarted())),
  destroy: (id) => void waiting.delete(id),
}).enable();

process.on('SIGUSR2', () => {
  const file = process.env.TIMER_PROBE_FILE;
  writeFileSync(`${file}.new`, JSON.stringify([...waiting.values()]));
  renameSync(`${file}.new`, file);
});
