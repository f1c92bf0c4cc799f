import { cleanup, render, screen } from '@testing-library/react';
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
  expect(screen.queryByText(/on this computer/)).toBeNull();
});

it('says on which machine a local model has to run', async () => {
  render(<LocalModelStep onSubmit={() => {}} onBack={() => {}} />);
  await screen.findByText(/runs on far\.example:9100/);
});
