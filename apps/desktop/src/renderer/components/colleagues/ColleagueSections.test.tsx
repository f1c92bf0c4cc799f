/*
 * Renders the list of steps with a mocked save, edits the second one and looks at the change that
 * would be saved.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { Colleague } from '@velto/shared/colleagues/types';
import { afterEach, expect, it, vi } from 'vitest';
import { Steps } from './ColleagueSections.tsx';
import type { SaveColleague } from './use-colleague-saving.ts';

afterEach(cleanup);

it('changes one step only, also where none of them has a block', () => {
  const steps = ['Read', 'Write'].map((prompt) => ({ blockId: '', prompt }));
  const colleague = { steps } as Colleague;
  const save = vi.fn<SaveColleague>(() => Promise.resolve());
  render(<Steps colleague={colleague} save={save} />);
  const field = screen.getAllByRole('textbox')[1]!;
  fireEvent.change(field, { target: { value: 'Draw' } });
  fireEvent.blur(field);
  // What save gets is a function, so it is run here by hand. Both steps share one blockId, and
  // still the first must come back untouched.
  expect(save.mock.calls[0]![0](colleague)).toEqual({ steps: [steps[0], { blockId: '', prompt: 'Draw' }] });
});
