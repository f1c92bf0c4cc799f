/*
 * Runs attachTerminal against a plain object for the screen and a stubbed desktopAPI. The stubs
 * hand out the listeners that attachTerminal registers, so each test plays both the shell that
 * prints and the screen that types. What was written or sent is then compared.
 */
import type { TerminalCreateResult } from '@velto/shared/protocol/host';
import { afterEach, expect, it, vi } from 'vitest';
import { attachTerminal } from './attach-terminal.ts';

afterEach(() => vi.unstubAllGlobals());

const nothing = () => {};

// Early output is held until the answer. With a snapshot of "old early" the held "early" is
// dropped, as it stands there already; without one it is written itself.
it.each([
  ['stands in the snapshot', { ok: true, snapshot: 'old early' }, 'old early late'],
  ['comes from a new shell', { ok: true }, 'early late'],
])('writes output once that came before the answer and %s', async (_name, result, expected) => {
  // Stays open until the test resolves it, which leaves room for output before the answer.
  const answer = Promise.withResolvers<TerminalCreateResult>();
  let print: (output: { id: string; data: string }) => void = nothing;
  vi.stubGlobal('desktopAPI', {
    createTerminal: () => answer.promise,
    resizeTerminal: async () => {},
    onTerminalData: (listener: typeof print) => {
      print = listener;
      return nothing;
    },
    onTerminalExit: () => nothing,
    onReconnected: () => nothing,
  });
  let shown = '';
  const listen = () => ({ dispose: nothing });
  const write = (text: unknown) => void (shown += String(text));
  const screen = { cols: 80, rows: 24, textarea: undefined, write, reset: nothing, onData: listen, onResize: listen };
  const detach = attachTerminal(screen, 't');
  print({ id: 't', data: 'early' });
  answer.resolve(result);
  // The answer is handled in later microtasks. Printing " late" before that would hold it as well,
  // and the snapshot case would lose it.
  await expect.poll(() => shown).not.toBe('');
  print({ id: 'another', data: 'foreign' });
  print({ id: 't', data: ' late' });
  detach();
  expect(shown).toBe(expected);
});

it('sends all that a program asked the screen for as one answer, and its size to whoever comes back', async () => {
  const [writeTerminal, resizeTerminal] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const ending = () => nothing;
  vi.stubGlobal('desktopAPI', {
    createTerminal: async () => ({ ok: true }),
    resizeTerminal,
    writeTerminal,
    onTerminalData: ending,
    onTerminalExit: ending,
    onReconnected: ending,
  });
  let type: (data: string) => void = nothing;
  const onData = (listener: typeof type) => {
    type = listener;
    return { dispose: nothing };
  };
  const onResize = () => ({ dispose: nothing });
  const textarea = document.createElement('textarea');
  const screen = { cols: 80, rows: 24, textarea, write: nothing, reset: nothing, onData, onResize };
  const detach = attachTerminal(screen, 't');
  // All three come in one turn, so the first queues the sending and the others only add to its
  // text: one call with "123".
  for (const answer of ['1', '2', '3']) type(answer);
  await vi.waitFor(() => expect(writeTerminal).toHaveBeenCalledWith('t', '123'));
  // Attaching has sent the size once already; only the call that the focus causes should count
  // below.
  resizeTerminal.mockClear();
  textarea.dispatchEvent(new Event('focus'));
  expect(resizeTerminal).toHaveBeenCalledWith('t', 80, 24);
  detach();
});
