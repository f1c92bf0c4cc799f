/*
 * Checks that a permission mode's displayed name leads to a pattern on its id: the option labelled
 * Explore has to carry ^safe$.
 */
import { cleanup, render } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { PatternInput } from './PatternInput.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('who knows a mode by its name only finds the pattern that fits it', () => {
  const { container } = render(<PatternInput event="PermissionModeChange" />);
  // The input's list property resolves to the datalist with the matching id, so this also proves
  // that the two are linked.
  const { list } = container.querySelector('input')!;
  expect(list!.querySelector('[label=Explore]')?.getAttribute('value')).toBe('^safe$');
});
