/*
 * Renders the notice hook inside real translations and a minimal app shell, and checks that one
 * and the same engine notice reads differently by how the connection signs in.
 */
import { setupI18n } from '@velto/shared/i18n/setup';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { I18nextProvider, initReactI18next } from 'react-i18next';
import { expect, it } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { useNoticeText } from './use-notice-text.ts';

it.each([
  ['oauth', 'Token expired, refreshing session…'],
  ['api_key', 'The service refused the credentials. Velto tries once more.'],
])('a second try after refused credentials reads, for a connection by %s: %s', (authType, expected) => {
  const i18n = setupI18n([initReactI18next]);
  // The cast lets the shell hold just the connections. With no workspace default set, the hook has
  // to arrive at the one marked as default, whose authType then decides the text.
  const shell = { llmConnections: [{ slug: 'default', authType, isDefault: true }] } as AppShellContextType;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <I18nextProvider i18n={i18n}>
      <AppShellProvider value={shell}>{children}</AppShellProvider>
    </I18nextProvider>
  );
  const { result } = renderHook(() => useNoticeText('Token expired, refreshing session…', 'session'), { wrapper });
  expect(result.current).toBe(expected);
});
