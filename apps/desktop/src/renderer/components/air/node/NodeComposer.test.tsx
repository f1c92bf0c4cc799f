/*
 * Tests the block composer with a mock client, a partial shell and hand-written air actions, where
 * a local variable plays the part of the canvas. Uploads can be held open by a promise, which lets
 * a test change the block between sending and running. The other cases cover keys typed before the
 * composer is mounted and a prompt that changes from outside while it is open.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { FileAttachment } from '@velto/shared/config/types';
import { getDefaultStore } from 'jotai';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ActionRegistryProvider } from '../../../actions/registry.tsx';
import { leavingTextsAtomFamily } from '../../../atoms/air.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { installMockClient } from '../../../playground/mock/index.ts';
import { AirActionsContext, type AirActions } from '../air-context.ts';
import { createPlaneState, PlaneStateContext } from '../plane/plane-state.ts';
import { useKeysOfOpened } from '../plane/use-keys-of-opened.ts';
import { block } from '../state/canvas-fixture.ts';
import { BlockComposer } from './NodeComposer.tsx';

/** A browser tells of a new selection later; this stand-in does so in the middle of the editor's update. */
const mute = (event: Event) => event.stopImmediatePropagation();

beforeEach(() => {
  vi.stubGlobal('desktopAPI', undefined);
  // Listening in the capture phase on the document puts this ahead of listeners in the bubble
  // phase there, which then do not hear the event.
  document.addEventListener('selectionchange', mute, true);
});
afterEach(() => {
  cleanup();
  // Removal needs the same function and the same capture flag, or the listener would stay on for
  // the following tests.
  document.removeEventListener('selectionchange', mute, true);
});

const SHELL = {
  getDraft: () => '',
  onInputChange() {},
  onAttachmentsChange() {},
  hydrateDraftAttachments: async () => [],
  // Sends at once and leaves the draft alone, so what the tests see of queueing comes from the
  // composer's own run.
  sendFrom: (_id, _text, _files, send) => send(),
  sendMessageKey: 'enter',
  skills: [],
  llmConnections: [],
  workspaces: [],
} as Partial<AppShellContextType>;

/**
 * The given shell is spread last and so overrides the defaults. The casts hide what is left out:
 * calling an action that a test did not supply throws.
 */
const inCanvas = (content: ReactNode, air: object, shell: Partial<AppShellContextType> = {}) => (
  <ThemeProvider>
    <ActionRegistryProvider>
      <AppShellProvider value={{ ...SHELL, ...shell } as AppShellContextType}>
        <AirActionsContext value={air as AirActions}>{content}</AirActionsContext>
      </AppShellProvider>
    </ActionRegistryProvider>
  </ThemeProvider>
);

/**
 * Uploads wait until the test resolves the returned promise, and then answer with the path /own
 * whatever the file is called. One promise serves them all, so uploads begun after it is resolved
 * are not held.
 */
function holdUploads(): PromiseWithResolvers<void> {
  const stored = Promise.withResolvers<void>();
  installMockClient().answer({
    async uploadAirCanvasAsset(_workspace, _canvas, { filename, relativePath = '' }) {
      await stored.promise;
      return [{ filename, relativePath, absolutePath: '/own', sizeBytes: 1, mimeType: '', uploadedAt: 1 }];
    },
  });
  return stored;
}

it("keeps a file that is dropped on a block while its prompt's own are being stored", async () => {
  const stored = holdUploads();
  let files = ['/first'];
  // Builds the block anew on each call, so a read after the drop sees both files, while the
  // rendered block prop still has only /first.
  const getState = () => ({ canvas: { blocks: [block('b', { files })] } });
  const updateBlock = (_id: string, patch: { files?: string[] }) => void (files = patch.files ?? files);
  const runBlock = vi.fn(async () => {});
  const hydrateDraftAttachments = async () => [{ name: 'own.txt', type: 'text', text: 'x' } as FileAttachment];
  const composer = <BlockComposer block={block('b', { files })} onDone={() => {}} />;
  render(inCanvas(composer, { getState, updateBlock, runBlock }, { hydrateDraftAttachments }));
  await screen.findByText('own.txt');
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  // Falls between sending and the end of the upload. Were the list taken from the prop, the result
  // would be /first and /own, and the dropped file would be lost.
  files = [...files, '/dropped'];
  // Leaving texts are kept under the block's id. There is one while the upload is held, and none
  // once the run has begun.
  const isLeaving = () => getDefaultStore().get(leavingTextsAtomFamily('b')).length > 0;
  expect(isLeaving()).toBe(true);
  stored.resolve();
  await waitFor(() => expect(runBlock).toHaveBeenCalled());
  expect(isLeaving()).toBe(false);
  expect(files).toEqual(['/first', '/dropped', '/own']);
});

it('runs a block once, with its file and the newer text, when it is rewritten and sent while the file is stored', async () => {
  const stored = holdUploads();
  let present = block('b', { prompt: 'The old one' });
  const ran: unknown[] = [];
  const air = {
    getState: () => ({ canvas: { blocks: [present] } }),
    updateBlock: (_id: string, patch: object) => void (present = { ...present, ...patch }),
    // Notes the files as they are at the moment of the run, which proves that the upload was on
    // the block before it ran.
    runBlock: async (_id: string, prompt: string) => void ran.push([prompt, present.files]),
  };
  let drafted = [{ name: 'own.txt', type: 'text', text: 'x' } as FileAttachment];
  const open = () => render(inCanvas(<BlockComposer block={present} onDone={() => {}} />, air, shell));
  const shell = { hydrateDraftAttachments: async () => drafted };
  const first = open();
  await screen.findByText('own.txt');
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  // The first send has to go on after its composer is gone, since its upload is still held.
  first.unmount();
  // The second composer finds no attachments in the draft, so /own can only have come from the
  // first send.
  drafted = [];
  // The prompt now differs from the one the first send took note of, so that send adds its file
  // but leaves the running to the second.
  present = { ...present, prompt: 'The newer one' };
  open();
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  // A turn of the timer lets settled promises run their course. That nothing has run after it
  // shows that the second send waits for the first.
  await new Promise((resolve) => setTimeout(resolve));
  expect(ran).toEqual([]);
  stored.resolve();
  await waitFor(() => expect(ran).toEqual([['The newer one', ['/own']]]));
});

it('goes on with what was typed before the view had come near enough to draw it', () => {
  installMockClient();
  const empty = block('b', { prompt: '' });
  const state = createPlaneState();
  // Takes the keys of the opened block even while no composer is among its children.
  function Plane({ children }: { children?: ReactNode }) {
    useKeysOfOpened();
    return children;
  }
  const plane = (card?: ReactNode) =>
    inCanvas(
      <PlaneStateContext value={state}>
        <Plane>{card}</Plane>
      </PlaneStateContext>,
      { getState: () => ({ canvas: { blocks: [empty] } }), updateBlock() {} },
    );
  const { rerender } = render(plane());
  const open = (id?: string) => act(() => state.store.set(state.editingId, id));
  // Opening and closing another block first checks that the focus is given back and nothing of it
  // is left for the next one.
  open('a');
  open();
  expect(document.activeElement).toBe(document.body);

  open('b');
  // There is no composer yet, so the text goes to whatever element holds the focus after opening.
  fireEvent.input(document.activeElement!, { target: { value: 'Name a city' } });
  rerender(plane(<BlockComposer block={empty} onDone={() => {}} />));
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  // The field may be a textarea or an editable element. The latter has no value, so its text
  // content is read instead.
  expect([document.activeElement, field.value ?? field.textContent]).toEqual([field, 'Name a city']);
});

it('runs the prompt that the assistant or another window has written since it was opened', async () => {
  installMockClient();
  // With no blocks in the canvas the prompt reads as undefined both before and after, which counts
  // as unchanged and lets the run go ahead.
  const air = { runBlock: vi.fn(async () => {}), updateBlock() {}, getState: () => ({ canvas: { blocks: [] } }) };
  const composer = (prompt: string) =>
    inCanvas(<BlockComposer block={block('b', { prompt })} onDone={() => {}} />, air);
  const { rerender } = render(composer('The old one'));
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  // Nothing has been typed here, so the field takes over the new prompt, and Enter sends that
  // text.
  rerender(composer('The newer one'));
  expect(field.value ?? field.textContent).toBe('The newer one');
  fireEvent.keyDown(field, { key: 'Enter' });
  await waitFor(() => expect(air.runBlock).toHaveBeenCalledWith('b', 'The newer one'));
});
