import { act, cleanup, render, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { MotionGlobalConfig } from 'motion/react';
import { initReactI18next } from 'react-i18next';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { ThemeProvider } from '../../context/ThemeContext.tsx';
import { installMockClient } from '../mock/index.ts';
import { Stage } from '../stage/Stage.tsx';
import { componentRegistry, type ComponentEntry } from './index.ts';

const cases = componentRegistry.flatMap((entry) =>
  [undefined, ...entry.variants.map(({ name }) => name)].map((variant) => ({ entry, id: entry.id, variant })),
);

beforeAll(() => {
  setupI18n([initReactI18next]);
  // Unlike a browser, happy-dom reports an animation that is cut short as an unhandled rejection.
  MotionGlobalConfig.skipAnimations = true;
});
afterAll(() => {
  MotionGlobalConfig.skipAnimations = false;
});
afterEach(() => {
  cleanup();
  localStorage.clear();
});

it('lists what every file of entries exports', () => {
  const files = import.meta.glob<{ entries?: ComponentEntry[] }>('../entries/**/*.tsx', { eager: true });
  const exported = Object.values(files).flatMap(({ entries = [] }) => entries);
  expect(exported.filter((entry) => !componentRegistry.includes(entry)).map(({ id }) => id)).toEqual([]);
});

it('gives each entry an id of its own', () => {
  const ids = componentRegistry.map(({ id }) => id);
  expect(ids).toEqual([...new Set(ids)]);
});

it.each(cases)('draws $id, variant $variant', { timeout: 120_000 }, async ({ entry, variant }) => {
  vi.stubGlobal('desktopAPI', undefined);
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  const errors = vi.spyOn(console, 'error');
  installMockClient();
  render(
    <ThemeProvider>
      <Stage entry={entry} variant={variant} />
    </ThemeProvider>,
  );
  await waitFor(() => expect(document.querySelector('[data-stage]')).not.toBeNull(), { timeout: 30_000 });
  await act(() => vi.dynamicImportSettled());
  expect(document.querySelector('[data-stage-failure]')?.textContent).toBeUndefined();
  expect(errors.mock.calls).toEqual([]);
});
