/*
 * Checks that both kinds of choice report every press exactly once, including a press on the
 * option already chosen.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { SettingsRadioGroup, SettingsRadioOption } from './SettingsRadioGroup.tsx';
import { SettingsSegmentedControl } from './SettingsSegmentedControl.tsx';

// Radios left over from one case would be found by getAllByRole in the next.
afterEach(cleanup);

const options = ['a', 'b'].map((value) => ({ value, label: value }));
type Choice = { value: string; onValueChange: (value: string) => void };

it.each([
  ['segments', (choice: Choice) => <SettingsSegmentedControl {...choice} options={options} />],
  [
    'radio options',
    (choice: Choice) => (
      <SettingsRadioGroup {...choice}>
        {options.map((option) => (
          <SettingsRadioOption key={option.value} {...option} />
        ))}
      </SettingsRadioGroup>
    ),
  ],
])('%s report each press once, also one on the current value', (_name, draw) => {
  // The mock doesn't change the value, so "a" stays current throughout: its press must come
  // through the click handler, and that on "b" through the kit.
  const onValueChange = vi.fn();
  render(draw({ value: 'a', onValueChange }));
  for (const radio of screen.getAllByRole('radio')) fireEvent.click(radio);
  expect(onValueChange.mock.calls).toEqual([['a'], ['b']]);
});
