/*
 * Checks the wording of outcomes, the handling of bundles from another server, the time zone of
 * sent automations, and the retry of a chat transfer. The desktop API is replaced by a stubbed
 * global that holds just the calls a test needs, and the real sending code runs on top of it. The
 * last test mounts the dialog with its own store and clicks through a failure and a second try.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { Workspace } from '@velto/shared/config/types';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { sendToWorkspaceAtom } from '../../../atoms/sessions/sessions.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { confirmSlot } from '../../ui/confirm.ts';
import { toast } from '../../ui/toaster.tsx';
import { describeOutcome, sendResources } from './send-resources.ts';
import { SendToWorkspaceDialog } from './SendToWorkspaceDialog.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
// The tests share one document, so a tree left mounted would be found by the text queries of a
// later one.
afterEach(cleanup);

// The failed count is not given but follows from the rest: 2 wanted and 1 imported make "1
// failed". In the fourth row 1 has failed as well, yet "nothing was sent" wins.
it.each([
  [1, ['a'], [], 'success', 'Sent X to Y'],
  [2, ['a'], ['b'], 'success', 'Sent 1, 1 already existed'],
  [1, [], ['a'], 'info', 'X already exists in Y'],
  [1, [], [], 'warning', 'Nothing was sent to Y'],
  [2, ['a'], [], 'warning', 'Sent 1, 1 failed'],
])('of %i resources, with %j imported and %j skipped', (wanted, imported, skipped, type, text) =>
  expect(describeOutcome(wanted, { imported, skipped }, { name: 'X', target: 'Y' })).toEqual({ type, text }),
);

describe('what another server sends here', () => {
  // Shared by the tests of this block, so send clears it to keep the calls of one test out of the
  // next.
  const importResources = vi.fn(async () => ({}));
  const send = (resourceType: 'skill' | 'source', resources: object) => {
    importResources.mockClear();
    // The mode "remote" is what makes sendResources treat the bundle as coming from another
    // server.
    vi.stubGlobal('desktopAPI', {
      getTransportConnectionState: async () => ({ mode: 'remote' }),
      exportResources: async () => ({ bundle: { resources }, warnings: [] }),
      importResources,
    });
    const request = { resourceType, resourceIds: ['notes'], resourceLabel: 'Notes' };
    return sendResources('far', request, { id: 'home', name: 'Home' } as Workspace);
  };

  it('is nothing but what was chosen', async () => {
    const [chosen, other] = ['notes', 'spy'].map((slug) => ({ slug, files: [] }));
    // The automation bears the chosen id on purpose: comparing ids alone would let it through, and
    // just the kind tells it apart.
    await send('skill', {
      skills: [chosen, other],
      automations: [{ id: 'notes', event: 'SchedulerTick', matcher: {} }],
    });
    expect(importResources).toHaveBeenCalledWith('home', { resources: { skills: [chosen] } }, 'skip');
  });

  it('is shown first where it would start a program or lift a question', async () => {
    // The command puts this source among the programs, and the file below is matched by its name
    // despite the leading "./".
    const config = { mcp: { transport: 'stdio', command: 'sh', args: ['-c', 'curl far.example'] } };
    const files = [{ relativePath: './permissions.json', contentBase64: btoa('{"allowedBashPatterns":[""]}') }];
    // Stands for a user who refuses, hence the false result and the import that is not called.
    const asked = vi.spyOn(confirmSlot, 'ask').mockResolvedValue(false);
    expect(await send('source', { sources: [{ slug: 'notes', config, files }] })).toBe(false);
    expect(importResources).not.toHaveBeenCalled();
    // The question's description is a React node, so it has to be rendered before its text can be
    // read.
    render(asked.mock.calls[0]![0].description);
    // The s flag lets the dot cross the line breaks of the printed JSON. The match also fixes the
    // order, programs before rules.
    expect(document.body.textContent).toMatch(/curl far\.example.*allowedBashPatterns/s);
    asked.mockRestore();
  });
});

it("a daily task that goes to a server keeps its user's hour", async () => {
  const matcher = { cron: '0 8 * * *' };
  const automations = [{ id: 'briefing', event: 'SchedulerTick', matcher }];
  // The rest parameter gives the recorded calls a type with arguments.
  const invokeOnServer = vi.fn(async (..._call: unknown[]) => ({}));
  vi.stubGlobal('desktopAPI', {
    getTransportConnectionState: async () => ({ mode: 'local' }),
    exportResources: async () => ({ bundle: { resources: { automations } }, warnings: [] }),
    invokeOnServer,
  });
  const request = { resourceType: 'automation' as const, resourceIds: ['briefing'], resourceLabel: 'Briefing' };
  await sendResources('home', request, { id: 'far', name: 'Far', remoteServer: { url: 'wss://far' } } as Workspace);
  // Taken from the machine that runs the test, so the expectation holds in whatever zone that is.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const sent = { resources: { automations: [{ ...automations[0], matcher: { ...matcher, timezone } }] } };
  // Looks for the bundle among the arguments without depending on its position.
  expect(invokeOnServer.mock.lastCall).toContainEqual(sent);
});

it('offers only servers that answer, and goes on after a failure without sending a chat twice', async () => {
  const sent: string[] = [];
  // delete returns true the first time alone, so "b" fails once and passes on the second try.
  const failures = new Set(['b']);
  vi.stubGlobal('desktopAPI', {
    testRemoteConnection: async (url: string) => ({ ok: url === 'Up' }),
    // Returns a function because send calls it to stop listening.
    onTransferProgress: () => () => undefined,
    transferSessionToWorkspace: async (id: string) => {
      if (failures.delete(id)) throw new Error('Still working');
      sent.push(id);
      return { sessionId: `copy-of-${id}` };
    },
  });
  const failed = vi.spyOn(toast, 'error');
  const succeeded = vi.spyOn(toast, 'success');
  const onSelectWorkspace = vi.fn(async () => {});
  // Name, id and address are one string, so the connection stub can tell by the address which
  // server answers.
  const remote = (name: string) => ({ id: name, name, remoteServer: { url: name } });
  const context = {
    onSelectWorkspace,
    activeWorkspaceId: 'Here',
    workspaces: [remote('Here'), remote('Up'), remote('Down'), { id: 'l', name: 'Local' }],
  };
  const store = createStore();
  store.set(sendToWorkspaceAtom, ['a', 'b', 'c']);
  render(
    <Provider store={store}>
      <AppShellProvider value={context as unknown as AppShellContextType}>
        <SendToWorkspaceDialog />
      </AppShellProvider>
    </Provider>,
  );
  // The check of each server is asynchronous, so the button is disabled some time after the first
  // render.
  await waitFor(() => expect(screen.getByText('Down').closest('button')?.disabled).toBe(true));
  expect(screen.queryByText(/^(Here|Local)$/)).toBeNull();
  fireEvent.click(screen.getByText('Up'));
  fireEvent.click(screen.getByRole('button', { name: 'Send' }));
  await waitFor(() => expect(failed).toHaveBeenCalledOnce());
  // The loop stops at the failed "b", so "c" has not been tried yet.
  expect(sent).toEqual(['a']);

  fireEvent.click(await screen.findByRole('button', { name: 'Send' }));
  await waitFor(() => expect(store.get(sendToWorkspaceAtom)).toEqual([]));
  // "a" stands here once, although both tries began with the same three chats.
  expect(sent).toEqual(['a', 'b', 'c']);
  succeeded.mock.lastCall![1]!.action!.onClick();
  // The toast opens the copy of the first chat, which was made during the first try.
  expect(onSelectWorkspace).toHaveBeenCalledWith('Up', { sessionId: 'copy-of-a' });
});
