/*
 * Checks what the credential and local model steps tell the user about where things end up when
 * the app is connected to a remote server, and about a key that is already stored. The screens are
 * found by their English texts, so changing those texts breaks these tests.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { CredentialsStep } from './CredentialsStep.tsx';
import { LocalModelStep } from './LocalModelStep.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

beforeEach(() => {
  const state = { mode: 'remote', status: 'connected', url: 'wss://far.example:9100' };
  vi.stubGlobal('desktopAPI', { getTransportConnectionState: async () => state });
});

it.each(['pi_api_key', 'claude_oauth'] as const)('says which server gets what is entered for %s', async (method) => {
  render(<CredentialsStep apiSetupMethod={method} status="idle" onSubmit={() => {}} onBack={() => {}} />);
  await screen.findByText(/go to far\.example:9100/);
  // Checked after the remote hint has appeared, because the connection state arrives
  // asynchronously.
  expect(screen.queryByText(/on this computer/)).toBeNull();
});

it('says on which machine a local model has to run', async () => {
  render(<LocalModelStep onSubmit={() => {}} onBack={() => {}} />);
  await screen.findByText(/runs on far\.example:9100/);
});

it('says that the stored key stays, and asks for one where the address leads to another server', async () => {
  const initialValues = { activePreset: 'custom', baseUrl: 'https://own.test/v1', hasStoredKey: true };
  const steps = { apiSetupMethod: 'pi_api_key', status: 'idle', onSubmit: () => {}, onBack: () => {} } as const;
  render(<CredentialsStep {...steps} editInitialValues={initialValues} />);
  const address = screen.getByLabelText('Base URL');
  // The stored key goes with the server and not with the full address: from `/v1` to `/v2` on
  // `own.test` it may stay, while `other.test` needs a key of its own.
  for (const [typed, hint] of [
    ['https://own.test/v2', /Leave empty to keep/],
    ['https://other.test/v1', /belongs to another server/],
  ] as const) {
    fireEvent.change(address, { target: { value: typed } });
    screen.getByText(hint);
  }
});
