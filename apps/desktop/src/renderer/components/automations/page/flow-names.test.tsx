/*
 * Checks that the action row and the run timeline both show a flow's title where their data holds
 * nothing but its slug.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { windowWorkspaceIdAtom } from '../../../atoms/sessions/sessions.ts';
import { AutomationActionRow } from './AutomationActionRow.tsx';
import { AutomationEventTimeline } from './AutomationEventTimeline.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('a flow is called by its title, since all without Latin letters have much the same slug', async () => {
  // Stands in for both subscriptions: it ignores the listener and returns an unsubscribe function
  // that does nothing.
  const follow = () => () => undefined;
  const listFlows = async () => [{ slug: 'untitled-flow-2', title: '売上報告書' }];
  vi.stubGlobal('desktopAPI', { listFlows, onFlowsChanged: follow, onReconnected: follow });
  const store = createStore();
  // Set before rendering, so the components find a workspace on their first pass.
  store.set(windowWorkspaceIdAtom, 'ws_1');
  const flow = { slug: 'untitled-flow-2' };
  const run = {
    id: '1',
    automationId: 'a',
    event: 'SchedulerTick',
    status: 'success',
    duration: 0,
    timestamp: 0,
    flow,
  };
  render(
    <Provider store={store}>
      <AutomationActionRow index={0} action={{ type: 'flow', flow: flow.slug }} />
      <AutomationEventTimeline entries={[run as never]} />
    </Provider>,
  );
  // The list of flows arrives through a promise, so the query has to wait. Two matches mean one in
  // the action row and one in the timeline.
  expect(await screen.findAllByText(/売上報告書/)).toHaveLength(2);
});
