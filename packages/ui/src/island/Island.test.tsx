/*
 * Plays through an island as a user meets it, by sending clicks and keys to a rendered page. A
 * small host component holds the navigation and the open state, a helper brings it to its second
 * view, and the tests go on from there with Escape, typing or Enter. Leaving views stay mounted
 * until their exit is over, so a step waits for the old element to go before it looks for what
 * follows.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { AnimatePresence, MotionGlobalConfig } from 'motion/react';
import { useState } from 'react';
import { initReactI18next } from 'react-i18next';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { layers } from '../layers.ts';
import { Island, IslandContentView } from './Island.tsx';
import { IslandFollowUpContentView } from './IslandFollowUpContentView.tsx';
import { useIslandNavigation } from './use-island-navigation.ts';

/**
 * Testing Library gives up after one second by default, which a busy machine can exceed.
 */
const PATIENT = { timeout: 10_000 };

beforeAll(() => {
  setupI18n([initReactI18next]);
  MotionGlobalConfig.skipAnimations = true;
});
afterAll(() => {
  MotionGlobalConfig.skipAnimations = false;
});
afterEach(cleanup);

/**
 * Gives `onBack` only above the first view, so that Escape on `compact` closes the island instead
 * of calling a `pop` that changes nothing.
 */
function Toolbar({ onSubmit }: { onSubmit: (text: string) => void }) {
  const navigation = useIslandNavigation<'compact' | 'note'>('compact');
  const [isOpen, setOpen] = useState(true);
  return (
    <AnimatePresence>
      {isOpen && (
        <Island
          label="Selection"
          activeViewId={navigation.current}
          onBack={navigation.canPop ? navigation.pop : undefined}
          onClose={() => setOpen(false)}
        >
          <IslandContentView id="compact">
            <button onClick={() => navigation.push('note')}>Follow up</button>
          </IslandContentView>
          <IslandFollowUpContentView
            id="note"
            title="Note"
            submitLabel="Save"
            onSubmit={onSubmit}
            onCancel={navigation.pop}
          />
        </Island>
      )}
    </AnimatePresence>
  );
}

const isGone = (role: string, name: string) =>
  waitFor(() => expect(screen.queryByRole(role, { name })).toBeNull(), PATIENT);

/**
 * Waits until the first view's button has left the page, so that the tests start with a single
 * view mounted.
 */
async function openNote() {
  const onSubmit = vi.fn();
  render(<Toolbar onSubmit={onSubmit} />);
  fireEvent.click(screen.getByRole('button', { name: 'Follow up' }));
  await isGone('button', 'Follow up');
  return { onSubmit, field: screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Note' }) };
}

it('steps back on Escape, closes on the next one, and leaves no layer behind', async () => {
  const { field } = await openNote();
  expect(document.activeElement).toBe(field);

  fireEvent.keyDown(field, { key: 'Escape' });
  await isGone('textbox', 'Note');
  screen.getByRole('button', { name: 'Follow up' });

  // The field that had the focus is gone by now, so the key is sent to the body and bubbles up to
  // the window, where the layers listen.
  fireEvent.keyDown(document.body, { key: 'Escape' });
  await isGone('dialog', 'Selection');
  await waitFor(() => expect(layers.hasOpenLayers()).toBe(false), PATIENT);
});

// The text is state of the follow-up component, which stays mounted while its contents leave.
it('keeps what was typed over a step back', async () => {
  const { field } = await openNote();
  fireEvent.change(field, { target: { value: 'Half a thought' } });
  fireEvent.keyDown(field, { key: 'Escape' });
  await isGone('textbox', 'Note');
  fireEvent.click(screen.getByRole('button', { name: 'Follow up' }));
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Half a thought');
});

// `sent` holds the expected calls with their arguments: `[['Why?']]` is one call with one text,
// `[]` is none. The field empties only where something was sent.
it.each([
  { title: 'sends the trimmed text', text: ' Why? ', keys: {}, sent: [['Why?']] },
  { title: 'sends no blanks', text: '  ', keys: {}, sent: [] },
  { title: 'with Shift sends nothing', text: 'Why?', keys: { shiftKey: true }, sent: [] },
  { title: 'that ends a composition sends nothing', text: 'なぜ', keys: { isComposing: true }, sent: [] },
])('Enter $title', async ({ text, keys, sent }) => {
  const { field, onSubmit } = await openNote();
  fireEvent.change(field, { target: { value: text } });
  fireEvent.keyDown(field, { key: 'Enter', ...keys });
  expect(onSubmit.mock.calls).toEqual(sent);
  expect(field.value).toBe(sent.length > 0 ? '' : text);
});
