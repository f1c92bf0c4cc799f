/*
 * Renders the dialog against a stubbed desktop API and checks which flow it offers. The flow that
 * asks for something stands first in the list, so if the dialog didn't filter it out, it would be
 * the default choice.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { flowAutomationRequestAtom } from '../../atoms/entities/flows.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { FlowAutomationDialog } from './FlowAutomationDialog.tsx';

// The dialog takes its texts from i18n, so this runs before the first render.
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('offers no flow that asks for something before it runs', async () => {
  const follow = () => () => undefined;
  const flow = { description: '', valid: true, params: [] };
  const listFlows = async () => [
    { ...flow, slug: 'link', title: 'Read a link', ask: true },
    { ...flow, slug: 'news', title: 'Collect news' },
  ];
  // The dialog gets its flows through this stub, so it must be in place before the render.
  vi.stubGlobal('desktopAPI', { listFlows, onFlowsChanged: follow, onReconnected: follow });
  const store = createStore();
  // A request without a slug names no flow, which makes the dialog fall back to the first one it
  // may offer.
  store.set(flowAutomationRequestAtom, {});
  render(
    <Provider store={store}>
      <AppShellProvider value={{ activeWorkspaceId: 'ws_1' } as AppShellContextType}>
        <FlowAutomationDialog />
      </AppShellProvider>
    </Provider>,
  );
  expect(await screen.findByText('Collect news')).toBeTruthy();
});
