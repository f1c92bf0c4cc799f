/*
 * Checks the parts of the settings components that are easy to break unseen: dividers, unfolding
 * cards, the length limit and the option search.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { SettingsCard } from './SettingsCard.tsx';
import { SettingsTextarea } from './SettingsInput.tsx';
import { matchesOption } from './SettingsMenuSelect.tsx';
import { SettingsRadioCard, SettingsRadioGroup, SettingsRadioOption } from './SettingsRadioGroup.tsx';

// `void` keeps the result from vitest, which would wait for a returned promise or call a returned
// function as teardown.
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

// Four children, of which two are null: counting them before the nulls are dropped would draw a
// line above the first row.
it('draws dividers only between rows that are there', () => {
  const { container } = render(
    <SettingsCard>
      {null}
      <p>One</p>
      {null}
      <p>Two</p>
    </SettingsCard>,
  );
  expect(container.querySelectorAll('[data-slot=settings-divider]')).toHaveLength(1);
});

// Looking the texts up also shows that the content of a card that isn't chosen is absent from the
// document, not just hidden by styles.
it('unfolds the chosen card, and reports a choice unless it is disabled', () => {
  const choose = vi.fn();
  render(
    <SettingsRadioGroup value="a" onValueChange={choose}>
      <SettingsRadioCard value="a" label="A" expandedContent="More of A" />
      <SettingsRadioCard value="b" label="B" expandedContent="More of B" disabled />
      <SettingsRadioOption value="c" label="C" />
    </SettingsRadioGroup>,
  );
  expect(screen.getAllByText(/^More/).map(({ textContent }) => textContent)).toEqual(['More of A']);
  for (const name of ['B', 'C']) fireEvent.click(screen.getByRole('radio', { name }));
  expect(choose.mock.calls).toEqual([['c']]);
});

// The emoji takes two UTF-16 units, so the second value looks three characters long but counts as
// four.
it.each([
  ['abc', 'false'],
  ['ab😀', 'true'],
])('counts "%s" against a limit of three', (value, isOver) => {
  render(<SettingsTextarea value={value} maxLength={3} onChange={vi.fn()} />);
  expect(screen.getByRole('textbox').getAttribute('aria-invalid')).toBe(isOver);
});

// One query each for blank, the value in another case, a space inside the description, and a
// leading space that no text contains.
it.each([
  ['  ', true],
  ['NORD-', true],
  [' blue', true],
  [' arctic', false],
])('searches an option for "%s"', (query, isFound) => {
  expect(matchesOption({ value: 'nord-2', label: 'Arctic', description: 'Cold blue' }, query)).toBe(isFound);
});
