/*
 * Renders three of the info tables and checks what a reader can find and see in them. Two tests
 * type into the search field and expect the rows to be matched by their translated words; the last
 * looks at the flags shown for a rule. All run against a stubbed `desktopAPI`.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { i18n } from '@velto/shared/i18n/instance';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { AutoRulesDataTable } from './AutoRulesDataTable.tsx';
import { LabelsDataTable } from './LabelsDataTable.tsx';
import { PermissionsDataTable } from './PermissionsDataTable.tsx';

/**
 * A name such as `onChange` gives a subscribe function that returns its unsubscribe function; any
 * other name gives an async function that resolves to null.
 */
const answerNothing = (_api: object, name: string) => (name.startsWith('on') ? () => () => {} : async () => null);

beforeAll(() => void setupI18n([initReactI18next]));
beforeEach(() => void vi.stubGlobal('desktopAPI', new Proxy({}, { get: answerNothing })));
// The trees are unmounted first, so that effects which clean up still find the stubbed global.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('labels are found by the type that is shown', () => {
  // The word `text` is in no id, name or stored type here, so only the label shown for `string`
  // can match it.
  const data = [
    { id: 'customer', name: 'Customer', valueType: 'string' as const },
    { id: 'bug', name: 'Bug' },
  ];
  render(<LabelsDataTable data={data} searchable />, { wrapper: ThemeProvider });
  fireEvent.change(screen.getByPlaceholderText('Search labels…'), { target: { value: 'text' } });
  expect(screen.getByText('Customer')).toBeTruthy();
  expect(screen.queryByText('Bug')).toBeNull();
});

it('rules are found by their access in the language of the window', async () => {
  await i18n.changeLanguage('de');
  // Each pattern repeats its access in English: it identifies the row on screen, yet cannot match
  // the German search word.
  const data = (['allowed', 'denied'] as const).map((access) => ({ access, type: 'bash' as const, pattern: access }));
  render(<PermissionsDataTable data={data} searchable onSetDenied={() => {}} />, { wrapper: ThemeProvider });
  fireEvent.change(screen.getByPlaceholderText(i18n.t('table.searchPatterns')), { target: { value: 'verbot' } });
  expect([screen.queryByText('denied'), screen.queryByText('allowed')]).toEqual([expect.anything(), null]);
  // The i18n instance is shared, so the language is set back for the tests that follow.
  await i18n.changeLanguage('en');
});

it('a rule with empty flags shows those it runs with', () => {
  const data = [{ id: 'bug', name: 'Bug', autoRules: [{ pattern: 'oops', flags: '' }] }];
  render(<AutoRulesDataTable data={data} />, { wrapper: ThemeProvider });
  expect(screen.getByText('gi')).toBeTruthy();
});
