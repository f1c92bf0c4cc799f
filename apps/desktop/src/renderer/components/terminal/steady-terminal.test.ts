/*
 * Feeds real SteadyTerminal screens with output and pastes that would lock or trick a plain one.
 * Most tests write a text, wait until it is parsed and read the buffer back; the others watch the
 * library's handlers or what the screen sends to the shell.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { SteadyTerminal } from './steady-terminal.ts';

interface Insides {
  _core: { _inputHandler: Record<string, (sequence: { params: Int32Array }) => boolean> };
}

async function screenWith(text: string): Promise<SteadyTerminal> {
  const screen = new SteadyTerminal({ cols: 40, rows: 10, allowProposedApi: true });
  // Writing is asynchronous, and the callback comes only after the last piece is parsed.
  await new Promise<void>((resolve) => screen.write(text, resolve));
  return screen;
}

// The last column is the limit: the screen's 10 rows for what moves lines, its 40 columns for the
// rest.
it.each([
  ['insertLines', 'L', 10],
  ['deleteLines', 'M', 10],
  ['scrollUp', 'S', 10],
  ['scrollDown', 'T', 10],
  ['cursorForwardTab', 'I', 40],
  ['cursorBackwardTab', 'Z', 40],
  ['repeatPrecedingCharacter', 'b', 40],
])('%s is carried out no more often than it shows', async (method, final, most) => {
  const screen = await screenWith('a');
  const counts: number[] = [];
  const insides = (screen as unknown as Insides)._core._inputHandler;
  // Instead of the library's own, which a count that gets through would keep busy for hours.
  vi.spyOn(insides, method).mockImplementation(({ params }) => counts.push(params[0]!) > 0);
  // The small count of 3 must pass unchanged, while 2147483647 is cut to the limit.
  await new Promise<void>((resolve) => screen.write(`\u001B[3${final}a\u001B[2147483647${final}`, resolve));
  expect(counts).toEqual([3, most]);
});

/** Lines that were broken at the edge are joined again. */
const shownBy = ({ buffer: { active } }: SteadyTerminal): string =>
  Array.from({ length: active.length }, (_, y) => active.getLine(y)!.translateToString(true)).join('');

// Of 50,000 accents 16 stay. The emoji is joined by a single unseen sign, far below that, so it
// survives.
it('a letter takes few accents', async () => {
  expect(shownBy(await screenWith(`e${'\u0301'.repeat(50_000)}nd 👩‍💻`))).toBe(`e${'\u0301'.repeat(16)}nd 👩‍💻`);
});

it('a long text arrives whole', async () => {
  // Pieces are cut by whole characters, here 4096, 4096 and 1808 with the full stop, so no emoji
  // is split in two.
  const text = '😀'.repeat(9999);
  expect(shownBy(await screenWith(`${text}.`))).toBe(`${text}.`);
});

it('a pasted text cannot end the paste and run its own rest', async () => {
  // Switches on bracketed paste, in which the library puts marks around a pasted text.
  const screen = await screenWith('\u001B[?2004h');
  const place = document.body.appendChild(document.createElement('div'));
  // The next file finds the same document.
  onTestFinished(() => place.remove());
  screen.open(place);
  const sent: string[] = [];
  screen.onData((data) => sent.push(data));
  const clipboardData = { getData: () => 'ls\t\u001B[201~\u0003\u009B201~\n./wipe\n' };
  const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  screen.textarea!.dispatchEvent(event);
  // The control signs inside are gone, so both "[201~" are mere text and only the final mark ends
  // the paste. The tab stays, and line breaks arrive as returns.
  expect(sent).toEqual(['\u001B[200~ls\t[201~201~\r./wipe\r\u001B[201~']);
});
