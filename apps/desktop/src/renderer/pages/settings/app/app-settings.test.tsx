/*
 * Renders the whole settings page against a mock client and checks which controls appear. Each
 * test passes the answers it cares about, and the helper supplies the rest before rendering.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { installMockClient, type Answers } from '../../../playground/mock/index.ts';
import { AppSettingsPage } from './AppSettingsPage.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

/**
 * A test's answers are spread last, so they win over the two defaults.
 */
function open(answers: Answers) {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient().answer({
    getKeepAwakeWhileRunning: async () => false,
    getNetworkProxy: async () => undefined,
    ...answers,
  });
  render(<AppSettingsPage />);
}

it.each([
  ['before any version was found', { available: false, latestVersion: null }],
  ['while a new version was fetched', { available: true, latestVersion: '2.0.0' }],
])('offers another check for updates after a failure %s', async (_name, found) => {
  // The second case has available true, which alone would hide the button; the error state must
  // bring it back.
  open({
    getNotificationsEnabled: async () => true,
    getUpdateInfo: async () => ({ currentVersion: '1.0.0', downloadState: 'error', downloadProgress: 0, ...found }),
  });
  expect(await screen.findByRole('button', { name: 'Check for updates' })).toBeTruthy();
});

it('shows a thin client what is left to set', async () => {
  open({ getNotificationsEnabled: async () => true });
  expect(await screen.findByRole('switch', { name: 'Classic mode' })).toBeTruthy();
  // The two are notifications and classic mode. The lookup above has already waited for the page,
  // which this one does not do.
  expect(screen.getAllByRole('switch')).toHaveLength(2);
});
