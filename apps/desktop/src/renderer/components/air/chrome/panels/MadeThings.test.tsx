/*
 * Renders the row of made things against a stubbed desktop API and checks which page a click
 * opens. The stub reports the automation under its name, the list of automations gives it the id
 * 'a1b2', and the click has to leave that id in airEntityAtom.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import { airEntityAtom } from '../../../../atoms/air.ts';
import { automationsAtom } from '../../../../atoms/entities/automations.ts';
import { windowWorkspaceIdAtom } from '../../../../atoms/sessions/sessions.ts';
import { MadeThings } from './MadeThings.tsx';

afterEach(cleanup);

it('opens the page of an automation that was made, which is known by its id', async () => {
  const matcher = {
    id: 'a1b2',
    name: 'Morning news',
    cron: '0 9 * * *',
    actions: [{ type: 'prompt', prompt: 'News' }],
  };
  vi.stubGlobal('desktopAPI', {
    readAirAssistantMade: async () => [{ kind: 'automation', slug: matcher.name, name: matcher.name }],
    getAutomations: async () => ({ automations: { SchedulerTick: [matcher] } }),
    getAutomationLastExecuted: async () => ({}),
    onAutomationsChanged: () => () => {},
    onReconnected: () => () => {},
  });
  const store = createStore();
  store.set(windowWorkspaceIdAtom, 'w');
  render(
    <Provider store={store}>
      <MadeThings sessionId="s" />
    </Provider>,
  );
  // The click handler looks the id up in the automations of the latest render, so the list has to
  // be there before the click. Clicked earlier, the slug would still be 'Morning news'.
  await vi.waitFor(() => expect(store.get(automationsAtom)).toHaveLength(1));
  fireEvent.click(await screen.findByRole('button', { name: matcher.name }));
  expect(store.get(airEntityAtom)).toMatchObject({ kind: 'automation', slug: matcher.id });
});
