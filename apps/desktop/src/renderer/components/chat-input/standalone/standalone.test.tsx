/*
 * Checks the mention hook on its own and the command list through its filter field. The hook runs
 * without a field element, since only the text it returns matters here.
 */
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import type { LoadedSkill } from '@velto/shared/skills/types';
import { afterEach, expect, it, vi } from 'vitest';
import { useInlineSkillMention } from './skill-mention.tsx';
import { SlashCommandMenu } from './SlashCommandMenu.tsx';

afterEach(cleanup);

// The first two cases replace an unfinished mention in the middle and at the start of a text; the
// other two have something other than white space before the "@".
it.each([
  ['use @re now', 7, 'use @review  now'],
  ['@', 1, '@review '],
  ['(@re', 4, undefined],
  ['ada@re', 6, undefined],
])('a skill picked in "%s" at %i gives %j', (text, caret, expected) => {
  const skills = [{ slug: 'review' }] as LoadedSkill[];
  const { result } = renderHook(() => useInlineSkillMention({ inputRef: { current: null }, skills }));
  act(() => result.current.handleInputChange(text, caret));
  let written: string | undefined;
  // If the menu stayed closed nothing is picked, and undefined is the expected result.
  act(() => void (written = result.current.isOpen ? result.current.handleSelect('review') : undefined));
  expect(written).toBe(expected);
});

it('a list of commands begins at the active one, and its filter leaves descriptions out', () => {
  const onSelect = vi.fn();
  // Both descriptions contain "ask". Were they searched, "safe" would survive the filter and the
  // second Enter would choose it again.
  const commands = ['safe', 'ask'].map((id) => ({ id, label: id, description: 'ask me', icon: null }));
  render(<SlashCommandMenu showFilter commands={commands} activeCommands={['safe']} onSelect={onSelect} />);
  const filter = screen.getByRole('textbox');
  fireEvent.keyDown(filter, { key: 'Enter' });
  fireEvent.change(filter, { target: { value: 'ASK' } });
  fireEvent.keyDown(filter, { key: 'Enter' });
  expect(onSelect.mock.calls).toEqual([['safe'], ['ask']]);
});
