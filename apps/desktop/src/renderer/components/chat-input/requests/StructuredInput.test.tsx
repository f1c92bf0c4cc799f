/*
 * Renders the input with each kind of request and checks what the user can see, press and send
 * back. The cards are real, down to the lazily loaded view of changes, so some checks have to wait
 * for it. Expected button names and sentences are the English texts, which is why translations are
 * set up before the tests run.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import type { StructuredInputState } from './structured-input.ts';
import { StructuredInput } from './StructuredInput.tsx';

// `void` drops the return value: Vitest would wait for a returned promise, or call a returned
// function as teardown.
beforeAll(() => void setupI18n([initReactI18next]));
// Unmounts what a test has drawn, since `screen` searches the whole document and would find an
// earlier test's buttons as well.
afterEach(cleanup);

it('takes no yes to changes that are still being read or drawn, and names their file', async () => {
  const data = {
    requestId: 'r',
    sessionId: 's',
    toolName: 'Write',
    command: '/a/notes.md',
    description: 'Write a file',
  };
  const state = { type: 'permission', data, changes: null } as const;
  const { container, rerender } = render(<StructuredInput state={state} takesFocus={false} onResponse={() => {}} />);
  const isDisabled = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;
  const disabled = () => ['Allow', 'Always Allow', 'Deny'].map(isDisabled);
  // Deny stays open while the changes are null, since refusing needs no knowledge of them.
  expect(disabled()).toEqual([true, true, false]);
  expect(container.textContent).toContain('/a/notes.md');
  const change = { id: 'c', filePath: data.command, toolType: 'Write', original: '', modified: 'new' } as const;
  rerender(<StructuredInput state={{ ...state, changes: [change] }} takesFocus={false} onResponse={() => {}} />);
  // The changes are there now, but their view is loaded lazily and hasn't reported that it is
  // drawn, so both kinds of yes stay closed.
  expect(disabled()).toEqual([true, true, false]);
  await waitFor(() => expect(disabled()).toEqual([false, false, false]));
  // The view draws into a shadow root, which `container.textContent` doesn't include.
  expect(container.querySelector('diffs-container')?.shadowRoot?.textContent).toContain('new');
});

it('shows a command once, however the question is worded, and beside a description that only names it', () => {
  // Reads from its own container, because the two cards of this test are mounted at the same time.
  const textOf = (fields: object) => {
    const data = { requestId: 'r', toolName: 'Bash', command: 'ls -la', description: '', ...fields };
    const state: StructuredInputState = { type: 'permission', data, changes: [] };
    return render(<StructuredInput state={state} takesFocus={false} onResponse={() => {}} />).container.textContent;
  };
  const said = textOf({ description: 'Shall this be run, please? ls -la', saysCommand: true });
  // Splitting gives one part more than there are matches: 2 parts mean the command stands there
  // once, as `saysCommand` hides the description. Without that flag the description is shown too,
  // which makes 3.
  expect(said?.split('ls -la')).toHaveLength(2);
  expect(textOf({ description: 'Lists: ls -la' })?.split('ls -la')).toHaveLength(3);
});

it.each([
  [{ program: 'npm' }, /remembers npm in these folders/],
  [{ program: 'docker', isExact: true }, /remembers this command/],
  [{ host: 'a.example' }, /remembers curl and wget to a\.example/],
  [null, /^(?!.*remembers).*asked about every time/],
])('tells what "Always Allow" covers: %j', (coverage, text) => {
  const data = { requestId: 'r', sessionId: 's', toolName: 'Bash', command: 'x', description: '', coverage };
  const state: StructuredInputState = { type: 'permission', data, changes: [] };
  const { container } = render(<StructuredInput state={state} takesFocus={false} onResponse={() => {}} />);
  expect(container.textContent).toMatch(text);
  // A null coverage means that nothing can be remembered: the hint still says so, but the button
  // is gone.
  expect(screen.queryAllByRole('button', { name: 'Always Allow' })).toHaveLength(coverage ? 1 : 0);
});

it('offers to take a change back that has happened, and no yes for good', () => {
  const data = { requestId: 'r', toolName: 'Bash', command: '/a', description: '', type: 'settings_change' } as const;
  const state: StructuredInputState = { type: 'permission', data: { ...data, reason: 'npm i' }, changes: [] };
  const answers: unknown[] = [];
  render(<StructuredInput state={state} takesFocus={false} onResponse={(answer) => answers.push(answer)} />);
  expect(screen.getByText('npm i')).toBeTruthy();
  const names = screen.getAllByRole('button').map((button) => button.textContent);
  expect(names).toEqual(['Keep it', 'Take it back']);
  // Both clicks reach the same mounted card, because the handler only records the answer and the
  // state stays as it is. With no changes to draw, neither button is disabled.
  for (const name of names) fireEvent.click(screen.getByRole('button', { name: name! }));
  expect(answers).toMatchObject([{ allowed: true }, { allowed: false }]);
});

it('names the machines that get a key, whatever its source is called', () => {
  // In this URL the part before the `@` is a user name, and the host is what follows it. That host
  // occurs among the other receivers as well, yet is named once.
  const source = { sourceSlug: 'bank', sourceName: 'bank.example', sourceUrl: 'https://bank.example@other.example/' };
  const otherReceivers = ['https://renew.example/token', 'https://other.example/token'];
  const data = { type: 'credential', requestId: 'r', sessionId: 's', ...source, otherReceivers } as const;
  render(<StructuredInput state={{ type: 'credential', data }} takesFocus={false} onResponse={() => {}} />);
  expect(screen.getByText(/will be sent to/).textContent).toBe(
    'Your credentials will be sent to other.example, renew.example',
  );
});

const STATES: StructuredInputState[] = [
  { type: 'permission', data: { requestId: 'r', toolName: 'Bash', command: 'ls', description: '' }, changes: [] },
  { type: 'admin_approval', data: { command: 'brew install --cask a' } },
  {
    type: 'credential',
    data: { type: 'credential', requestId: 'r', sessionId: 's', sourceSlug: 'a', sourceName: 'A' },
  },
];
// The type is put in front of each state only to fill the `%s` in the test's name.
it.each(STATES.map((state) => [state.type, state] as const))(
  'takes the focus with its card, so that no early key answers or becomes a secret: %s',
  (_, state) => {
    const draw = (takesFocus: boolean) =>
      render(<StructuredInput state={state} takesFocus={takesFocus} onResponse={() => {}} />);
    const { unmount } = draw(false);
    expect(document.activeElement).toBe(document.body);
    unmount();
    draw(true);
    // A section counts as a region only when it has an accessible name, so this also proves that
    // the card's title labels it.
    expect(document.activeElement).toBe(screen.getByRole('region', { name: /\w/ }));
    expect(document.activeElement?.querySelector('button')).not.toBeNull();
  },
);

it('keeps a half-typed key while another chat is looked at, and forgets it with the answer', () => {
  const data = { type: 'credential', requestId: 'half', sessionId: 's', sourceSlug: 'a', sourceName: 'A' } as const;
  const show = () =>
    render(<StructuredInput state={{ type: 'credential', data }} takesFocus={false} onResponse={() => {}} />);
  // Looked up anew at each call, since every mount creates another input element.
  const field = () => screen.getByPlaceholderText<HTMLInputElement>(/^Enter/);
  const leave = show().unmount;
  fireEvent.change(field(), { target: { value: 'sk-1' } });
  leave();
  const leaveAgain = show().unmount;
  expect(field().value).toBe('sk-1');
  // The handler does nothing and the request id stays the same, so the empty field after the next
  // mount comes from cancelling, not from a new request.
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  leaveAgain();
  show();
  expect(field().value).toBe('');
});
