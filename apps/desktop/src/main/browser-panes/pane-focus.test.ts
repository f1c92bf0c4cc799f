import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Page } from '../shell/types.ts';
import { PaneFocus } from './pane-focus.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[string, (focus: PaneFocus) => void, boolean]>([
  ['what a command has made the page open', () => {}, true],
  [
    'what a command under way has made it open, with keys of its own',
    (focus) => focus.noteInput('keydown', true),
    true,
  ],
  ['what the user opens by a press there', (focus) => focus.noteInput('pointerdown', true), false],
  ['what the user opens by a key there', (focus) => focus.noteInput('keydown', false), false],
  ['what opens long after the command', () => vi.advanceTimersByTime(60_000), false],
])("keeps the user's window before %s", (_, happen, isKept) => {
  const window = { focus: vi.fn<() => void>() };
  let users: Page | null = window as Partial<Page> as Page;
  const focus = new PaneFocus(() => users);
  focus.beginCommand();
  users = null;
  happen(focus);
  focus.keepUsersWindow();
  vi.runAllTimers();
  expect(window.focus.mock.calls.length > 0).toBe(isKept);
});
