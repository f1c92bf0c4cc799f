/*
 * Drives the composer with its real editor in a simulated page and checks what it hands to its
 * owner: messages, files, labels, modes and sources. open() renders it and gives back helpers that
 * type, paste and press keys, while dropPath() plays a whole drag. The desktop API is a stub set
 * anew before each test; a test that needs a slow or special answer copies it and replaces one
 * method. Promises resolved by hand fix the order in which files, drafts and searches arrive.
 */
import { EditorView } from '@codemirror/view';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import type { FileAttachment } from '@velto/shared/config/types';
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import { useLayoutEffect } from 'react';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Session } from '../../../../shared/types.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ActionRegistryProvider } from '../../../actions/registry.tsx';
import { InputContainer, type InputContainerProps } from '../InputContainer.tsx';
import { loadEditor } from '../editor/open-text-field.ts';
import { dragsPath } from '../../../lib/dragged-path.ts';
import { showDraft, showFiles } from '../../../lib/drafts/show-draft.ts';
import { seemsUnused } from '../../../lib/sessions/unused-chats.ts';
import type { StructuredInputState } from '../requests/structured-input.ts';
import { FreeFormInput, type FreeFormInputProps } from './FreeFormInput.tsx';

/**
 * Shared by the tests, so beforeEach resets it; otherwise calls of one test would count in the
 * next.
 */
const onSubmit = vi.fn<FreeFormInputProps['onSubmit']>();
const skills = [{ slug: 'review', source: 'workspace', metadata: { name: 'Review' } }] as LoadedSkill[];
const sources = [{ config: { slug: 'tracker', name: 'Tracker', type: 'local' } }] as LoadedSource[];
/**
 * A pending permission request, which makes InputContainer show a card with an Allow button above
 * the composer.
 */
const REQUEST: StructuredInputState = {
  type: 'permission',
  data: { requestId: 'r', toolName: 'Bash', command: 'ls', description: '' },
  changes: [],
};
/** A browser tells of a new selection later; this stand-in does so in the middle of the editor's update. */
const mute = (event: Event) => event.stopImmediatePropagation();

beforeAll(async () => {
  setupI18n([initReactI18next]);
  // open() looks for the text field right after rendering, without waiting, so the editor has to
  // be loaded before the first test.
  await loadEditor();
});
beforeEach(() => {
  onSubmit.mockReset();
  // Listens in the capture phase, so that it stops the event before listeners further down get it.
  // The removal in afterEach must pass the same true, or the listener would stay.
  document.addEventListener('selectionchange', mute, true);
  vi.stubGlobal('desktopAPI', {
    getTransportConnectionState: async () => ({ mode: 'local' }),
    getAutoCapitalisation: async () => true,
    getSpellCheck: async () => false,
    getHomeDir: async () => '',
    getSessionSlashCommands: async () => ({ slashCommands: ['deploy'], skills: [] }),
    isChannelAvailable: () => false,
  });
});
afterEach(() => {
  // Unmounts first, while the stubbed desktop API is still there for whatever runs on the way out.
  cleanup();
  document.removeEventListener('selectionchange', mute, true);
  vi.unstubAllGlobals();
});

/** With `claimed`, the drag comes from a page that only says so. */
function dropPath(path: string, claimed = path): void {
  const data = new Map<string, string>();
  // Whatever the drag source writes is stored as the claimed path, under the type it chose. An
  // empty text stays empty, so the types remain those of a genuine drag.
  const setData = (type: string, text: string) => void data.set(type, text && claimed);
  const items = { clear() {} };
  const dataTransfer = { items, files: [], setData, getData: (type: string) => data.get(type) };
  // The drag has to begin on an element with the handlers of dragsPath(). The path doubles as test
  // id, which keeps two drops in one test apart.
  render(<i data-testid={path} {...dragsPath(path)} />);
  fireEvent.dragStart(screen.getByTestId(path), { dataTransfer });
  // The types are listed at the drop only, since the map is filled during dragStart.
  fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { ...dataTransfer, types: [...data.keys()] } });
}

function open(props: Partial<FreeFormInputProps> = {}, shell: AppShellContextType | null = null) {
  // The props given to open() stay in force on a later update(), which only lays its own over
  // them.
  const composer = (more = {}) => (
    <AppShellProvider value={shell}>
      <FreeFormInput sessionId="s" onSubmit={onSubmit} {...props} {...more} />
    </AppShellProvider>
  );
  const { rerender } = render(composer(), { wrapper: ActionRegistryProvider });
  const field = screen.getByRole('textbox');
  const view = EditorView.findFromDOM(field)!;
  // The user event tells the editor whether text was typed or pasted, and that matters:
  // corrections are for typed text alone.
  const input = (text: string, userEvent: string) =>
    act(() => view.dispatch(view.state.replaceSelection(text), { userEvent }));
  return {
    text: () => view.state.doc.toString(),
    // Sends one transaction per letter, as a keyboard would. A whole word at once would skip the
    // states in between, on which menus and corrections depend.
    type: (text: string) => [...text].forEach((letter) => input(letter, 'input.type')),
    paste: (text: string) => input(text, 'input.paste'),
    press: (key: string, keys = {}) => fireEvent.keyDown(field, { key, ...keys }),
    update: (more: Partial<FreeFormInputProps>) => rerender(composer(more)),
  };
}

describe('the composer', () => {
  it.each([
    ['enter', {}, true],
    ['enter', { shiftKey: true }, false],
    ['enter', { ctrlKey: true }, true],
    // The key that confirms a word of an input method.
    ['enter', { isComposing: true }, false],
    ['cmd-enter', {}, false],
    ['cmd-enter', { metaKey: true }, true],
  ] as const)('with the setting "%s", Enter with %j sends: %s', (sendMessageKey, keys, sends) => {
    const { paste, press, text } = open({ sendMessageKey });
    // The spaces around the word also show that a message is trimmed before it is sent.
    paste(' hello ');
    press('Enter', keys);
    expect(onSubmit.mock.calls.map(([message]) => message)).toEqual(sends ? ['hello'] : []);
    // Shift+Enter may leave a line break in the field, hence the trim before comparing.
    expect(text().trim()).toBe(sends ? '' : 'hello');
  });

  // Enter alone sends, because the offer of a new label is not chosen by itself. ArrowDown chooses
  // it first, and Tab takes it directly. A number such as #123 is not offered as a label, so the
  // same two keys send the message.
  it.each([
    ['#urgent', ['Enter'], false],
    ['#urgent', ['ArrowDown', 'Enter'], true],
    ['#urgent', ['Tab'], true],
    ['#123', ['ArrowDown', 'Enter'], false],
  ])('after the unknown label %s, %j asks for a new one: %s', (tag, keys, asks) => {
    const onAddLabel = vi.fn();
    const { type, press } = open({ onLabelAdd: vi.fn(), onAddLabel });
    type(`See ${tag}`);
    for (const key of keys) press(key);
    // The label arrives without its # sign. Asking and sending exclude each other: one Enter does
    // one of them.
    expect(onAddLabel.mock.calls).toEqual(asks ? [['urgent']] : []);
    expect(onSubmit).toHaveBeenCalledTimes(asks ? 0 : 1);
  });

  it.each([
    ['the page', '', { key: 'a' }, true],
    ['the empty space of a panel', '<section data-panel-role="content" tabindex="-1"></section>', { key: 'a' }, true],
    ['a button of the conversation', '<div role="log"><button></button></div>', { key: 'a' }, true],
    ['a button of the conversation', '<div role="log"><button></button></div>', { key: 'c', ctrlKey: true }, false],
    ['a button elsewhere', '<button></button>', { key: 'a' }, false],
    ['a button elsewhere that was just pressed', '<button data-pressed></button>', { key: 'a' }, true],
    ['another field', '<div role="log"><input></div>', { key: 'a' }, false],
  ])('a key on %s (%s) %j goes to the composer: %s', (_place, html, keys, goes) => {
    open({ isFocusedPanel: true });
    const place = document.createElement('div');
    place.innerHTML = html;
    // Added behind the rendered composer, so that the first textbox on the page is still the
    // composer's, even in the row that brings a field of its own.
    document.body.append(place);
    const control = place.querySelector<HTMLElement>('section, button, input');
    control?.focus();
    // Keys led there, unless the pointer did.
    fireEvent.keyDown(document.body, { key: 'Tab' });
    // Follows the Tab above, so that the pointer is the last thing used before the key. This alone
    // sets the pressed button apart from the other button elsewhere.
    if (control?.matches('[data-pressed]')) fireEvent.pointerDown(control);
    fireEvent.keyDown(control ?? document.body, keys);
    expect(document.activeElement === screen.getAllByRole('textbox')[0]).toBe(goes);
    // cleanup() removes only what render() has put there, so this element would stay for the next
    // row.
    place.remove();
  });

  it.each([
    [{ key: 'a' }, true],
    // The first key of an input method.
    [{ key: 'Process' }, true],
    [{ key: 'Enter' }, false],
    [{ key: 'a', ctrlKey: true }, false],
    // A paste.
    [{ key: 'v', ctrlKey: true }, true],
  ])('behind a request, takes the key %j: %s', (keys, takes) => {
    render(<InputContainer sessionId="s" isFocusedPanel onSubmit={onSubmit} structuredInput={REQUEST} />, {
      wrapper: ActionRegistryProvider,
    });
    // No test code has moved the focus: the key goes to whatever the request has focused. A letter
    // must carry it over into the editor, while Enter stays with the card.
    fireEvent.keyDown(document.activeElement!, keys);
    expect(document.activeElement?.matches('[data-editor] *')).toBe(takes);
  });

  it('behind a request, takes what is typed beside its card', () => {
    render(<InputContainer sessionId="s" isFocusedPanel onSubmit={onSubmit} structuredInput={REQUEST} />, {
      wrapper: ActionRegistryProvider,
    });
    // Leaves the focus on the body, as after a click on an empty spot, so that the key does not
    // pass through the card.
    (document.activeElement as HTMLElement).blur();
    fireEvent.keyDown(document.body, { key: 'a' });
    expect(screen.getByRole('textbox')).toBe(document.activeElement);
  });

  it('leaves no key without a receiver while a request comes or goes', () => {
    const receivers: unknown[] = [];
    const Watched = (props: Partial<InputContainerProps>) => {
      // The next key can come right after this, and before any effect.
      useLayoutEffect(() => {
        receivers.push(document.activeElement);
      });
      return <InputContainer sessionId="s" isFocusedPanel onSubmit={onSubmit} {...props} />;
    };
    const { rerender } = render(<Watched />, { wrapper: ActionRegistryProvider });
    const field = screen.getByRole('textbox');
    field.focus();
    rerender(<Watched structuredInput={REQUEST} />);
    // Looked up while the request is shown; the next rerender takes the card away.
    const card = screen.getByRole('button', { name: 'Allow' }).closest('[data-asks]');
    rerender(<Watched />);
    // One entry per render: nothing is focused at first, then the card takes over from the field,
    // then the field gets the focus back.
    expect(receivers).toEqual([document.body, card, field]);
  });

  it('shows a draft below the request of a chat that one comes back to', () => {
    const props = { sessionId: 's', initialValue: 'Half a', structuredInput: REQUEST, onSubmit };
    render(<InputContainer {...props} />, { wrapper: ActionRegistryProvider });
    // The request does not replace the composer here: the field is in the page and holds its
    // draft.
    expect(screen.getByRole('textbox').textContent).toBe('Half a');
  });

  it.each([
    ['changes the mode', undefined, 1],
    ['goes back to a request above, and changes nothing', REQUEST, 0],
  ])('at Shift+Tab %s', (_, structuredInput, changes) => {
    const onPermissionModeChange = vi.fn();
    const props = { sessionId: 's', initialValue: 'Half a', structuredInput, onSubmit, onPermissionModeChange };
    render(<InputContainer {...props} />, { wrapper: ActionRegistryProvider });
    const field = screen.getByRole('textbox');
    field.focus();
    // keyDown() returns false when the default was prevented. Changing the mode uses up the key;
    // with a request above, the default is left alone, so the browser can move the focus back.
    expect(fireEvent.keyDown(field, { key: 'Tab', shiftKey: true })).toBe(changes === 0);
    expect(onPermissionModeChange).toHaveBeenCalledTimes(changes);
  });

  it('goes on with the text after a click beside its buttons', () => {
    open({ initialValue: 'One' });
    const field = screen.getByRole('textbox');
    const beside = screen.getByRole('button', { name: 'Send' }).parentElement!;
    // The array is filled in order, so the focus is read after the press. False means that the
    // default was prevented, which keeps the press from taking the focus out of the text.
    expect([fireEvent.mouseDown(beside), document.activeElement]).toEqual([false, field]);
  });

  it.each([vi.fn(), undefined])('in a narrow window, offers levels of thinking only where they count', (change) => {
    open({ compactMode: true, enableCompactModelPicker: true, onModelChange: vi.fn(), onThinkingLevelChange: change });
    fireEvent.click(screen.getByRole('button', { name: /^Model:/ }));
    // The heading depends on the handler: without onThinkingLevelChange the menu of models opens,
    // but has no part for thinking.
    expect(screen.queryAllByRole('heading', { name: 'Thinking' })).toHaveLength(change ? 1 : 0);
  });

  it('sends nothing when there is nothing to send', () => {
    // Two spaces count as nothing, just like an empty field.
    open({ initialValue: '  ' }).press('Enter');
    expect(onSubmit).not.toHaveBeenCalled();
  });

  it('takes back a text of its own session only', () => {
    const { text } = open({ initialValue: 'typed' });
    const restore = (sessionId: string, restored: string) =>
      act(
        () =>
          void window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text: restored } })),
      );
    // open() renders the session "s", so an event for another one must leave the text as it is.
    restore('other', 'foreign');
    expect(text()).toBe('typed');
    restore('s', 'stopped');
    expect(text()).toBe('stopped');
  });

  it.each([
    ['goes on in mid-word', true, 'Buy breads milk'],
    ['comes back to it goes on behind', false, 'Buy bread milks'],
  ])('who %s when another window adds to the text', (_who, isWriting, written) => {
    const loadAttachments = vi.fn(async () => []);
    const { type, text } = open({ initialValue: 'Buy bread', loadAttachments });
    // The caret stands behind "Buy bread", at 9. For somebody writing it stays there, and the "s"
    // lands before " milk"; otherwise it moves to the end of the longer text, and the "s" lands
    // behind it.
    act(() => showDraft('s', 'Buy bread milk', isWriting));
    type('s');
    expect(text()).toBe(written);
    // The one call is that of the mount. A change that carries text must not load the files again.
    expect(loadAttachments).toHaveBeenCalledOnce();
  });

  it('sends no message without the files of its draft, and keeps those when one more comes', async () => {
    const [stored, added] = ['stored.txt', 'added.txt'].map((name) => ({ name, path: name }) as FileAttachment);
    // The first load belongs to the mount, the second to the showDraft() below. Both stay open
    // until the test resolves them.
    const loads = [Promise.withResolvers<FileAttachment[]>(), Promise.withResolvers<FileAttachment[]>()];
    const onAttachmentsChange = vi.fn();
    let count = 0;
    const { type, press } = open({ loadAttachments: () => loads[count++]!.promise, onAttachmentsChange });
    type('Read');
    press('Enter');
    // Enter was pressed while the stored files were still on their way, so the message has to
    // wait.
    expect(onSubmit).not.toHaveBeenCalled();
    loads[0]!.resolve([stored!]);
    await vi.waitFor(() => expect(onSubmit).toHaveBeenCalledExactlyOnceWith('Read', [stored], undefined, undefined));
    // Once sent, the files leave the draft as well.
    expect(onAttachmentsChange).toHaveBeenLastCalledWith([]);

    const read = vi.fn(async () => added);
    vi.stubGlobal('desktopAPI', { ...desktopAPI, readUserAttachment: read });
    dropPath('/added.txt');
    // Another window has attached something while the file was read.
    act(() => showDraft('s'));
    await vi.waitFor(() => expect(read).toHaveBeenCalled());
    // Resolved after the read has begun. The new file waits for this load and is put behind the
    // stored one; without the wait, the list would hold the new file alone.
    loads[1]!.resolve([stored!]);
    await vi.waitFor(() => expect(onAttachmentsChange).toHaveBeenLastCalledWith([stored, added]));
  });

  it('adds a file that was still being read when its chat was left to what another composer has attached since', async () => {
    // Both are named by their paths, so the result shows the order as well as the files.
    const [quick, late] = ['quick.txt', 'late.txt'].map((name) => ({ name, path: `/${name}` }) as FileAttachment);
    const reading = Promise.withResolvers<FileAttachment>();
    vi.stubGlobal('desktopAPI', { ...desktopAPI, readUserAttachment: () => reading.promise });
    const onAttachmentsChange = vi.fn();
    const chat = { id: 's', messages: [] as unknown[], begunWith: [] as string[] } as Session;
    open({ onAttachmentsChange });
    dropPath('/late.txt');
    cleanup();
    // One that nobody has used would be deleted.
    expect(seemsUnused(chat)).toBe(false);
    // Comes after the composer is gone. It still follows the draft while its read is open, takes
    // over this list, and then adds the late file to it.
    showFiles('s', [quick!]);
    reading.resolve(late!);
    // Exactly one call: taking over the other composer's list is not reported back to the owner,
    // only the added file is.
    await vi.waitFor(() => expect(onAttachmentsChange).toHaveBeenCalledExactlyOnceWith([quick, late]));
  });

  it.each([
    ['stays', () => {}],
    ['opens another chat', cleanup],
  ])(
    'sends a message with the file that was still being read when Enter was pressed, under its own name, if the user %s',
    async (_what, leave) => {
      const reading = Promise.withResolvers<FileAttachment>();
      vi.stubGlobal('desktopAPI', { ...desktopAPI, readUserAttachment: () => reading.promise });
      const onInputChange = vi.fn();
      const { type, press } = open({ onInputChange });
      type('Read');
      // The file name begins with an id and an underscore, which ownName() takes off: "late.txt"
      // is left.
      const path = '/da013ee9-ee33-4fb2-bf49-0123456789ab_late.txt';
      dropPath(path);
      press('Enter');
      // A second Enter while the first message still waits must not send it twice.
      press('Enter');
      // What is typed during the wait belongs to the following message and has to outlast the
      // sending of the first.
      type('Next');
      leave();
      expect(onSubmit).not.toHaveBeenCalled();
      const file = { name: 'late.txt', path } as FileAttachment;
      // The read answers with the long name, so the short one in the sent message can only come
      // from the composer.
      reading.resolve({ ...file, name: path.slice(1) });
      await vi.waitFor(() => expect(onSubmit).toHaveBeenCalledExactlyOnceWith('Read', [file], undefined, undefined));
      expect(onInputChange).toHaveBeenLastCalledWith('Next');
    },
  );

  it('attaches no file that only a web page has named', async () => {
    const read = vi.fn(async () => null);
    vi.stubGlobal('desktopAPI', { ...desktopAPI, readUserAttachment: read });
    open();
    // The drag begins with one path, but the drop brings another, so the composer must not take it
    // up.
    dropPath('/picture.png', '/home/ada/.aws/credentials');
    dropPath('/notes.txt');
    // The second drop is a genuine one. It shows that dropping works at all, and the exact list
    // shows that the first path was not read.
    await vi.waitFor(() => expect(read.mock.calls).toEqual([['/notes.txt']]));
  });

  it("follows its owner's text, but not a late echo of its own", () => {
    const { type, text, update } = open({ inputValue: '' });
    type('123');
    // "1" is a state that the text went through while "123" was typed. Taking it over would delete
    // the last two digits.
    update({ inputValue: '1' });
    expect(text()).toBe('123');
    // This text was not typed here, so it comes from the owner and replaces what is there.
    update({ inputValue: 'other' });
    expect(text()).toBe('other');
  });

  it('corrects typed text only, and one undo takes a correction back', () => {
    const { type, paste, press, text } = open();
    paste('git diff -- ');
    expect(text()).toBe('git diff -- ');
    // Sends the command and empties the field, so that the next text starts a new sentence.
    press('Enter');
    type('a -> ');
    expect(text()).toBe('A → ');
    press('z', { ctrlKey: true });
    // Only the arrow is undone. The capital letter was a correction of its own and stays.
    expect(text()).toBe('A -> ');
  });

  it('gives Enter to a menu only while that has rows', () => {
    const { type, press, text } = open({ skills, workspaceId: 'ws' });
    type('@rev');
    press('Enter');
    // The menu has a row for "rev", so Enter writes the mention and sends nothing. The workspace
    // id becomes the middle part of the mention.
    expect(text()).toBe('[skill:ws:review] ');
    type('@nothing');
    press('Enter');
    // No row matches "nothing", so Enter sends. The slug of the mentioned skill goes along in the
    // third argument, while the second shows that there are no files.
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith('[skill:ws:review] @nothing', undefined, ['review'], undefined);
  });

  it.each([
    [['ledger.ts'], 'Read [file:ledger.ts] ', 0],
    [[], '', 1],
  ])('an Enter while files are searched waits for them: %j', async (names, left, sends) => {
    const found = Promise.withResolvers<object[]>();
    vi.stubGlobal('desktopAPI', { ...desktopAPI, searchFiles: () => found.promise });
    const { type, press, text } = open({ workingDirectory: '/p' });
    type('read @led');
    press('Enter');
    // The search is still open: Enter has neither sent the message nor changed the text.
    expect([text(), onSubmit.mock.calls.length]).toEqual(['Read @led', 0]);
    found.resolve(names.map((name) => ({ name, type: 'file', relativePath: name, path: name })));
    // With a match, the waiting Enter picks it and the message stays unsent. With none, the same
    // Enter sends, which empties the field.
    await vi.waitFor(() => expect([text(), onSubmit.mock.calls.length]).toEqual([left, sends]));
  });

  it("runs its own commands and writes down the agent's", async () => {
    const onPermissionModeChange = vi.fn();
    const { type, press, text } = open({ onPermissionModeChange });
    type('Please /exp');
    press('Tab');
    // A command of the composer is carried out and leaves the text together with the space before
    // it. Explore stands for the mode "safe".
    expect([text(), onPermissionModeChange.mock.calls]).toEqual(['Please', [['safe']]]);
    type(' /dep');
    // The agent's commands are fetched asynchronously, so Enter would come too early without this
    // wait.
    await screen.findByRole('option', { name: '/deploy' });
    press('Enter');
    // Unlike the composer's own command, this one is written out for the agent, with a space
    // behind it.
    expect(text()).toBe('Please /deploy ');
  });

  it.each([
    ['/context', ['context'], '/context ', []],
    ['/cont', ['context'], '/context ', []],
    // An agent tells its commands only once it runs.
    ['/context', [], '', ['/context']],
    ['Fix the route /edit', [], '', ['Fix the route /edit']],
    ['Tidy up /all', [], '', ['Tidy up /all']],
    ['/comp', [], '', ['/compact']],
  ])('Enter runs no action that only has a word of %j, with the commands %j', async (typed, names, left, sent) => {
    const getSessionSlashCommands = async () => ({ slashCommands: names, skills: [] });
    vi.stubGlobal('desktopAPI', { ...desktopAPI, getSessionSlashCommands });
    const onPermissionModeChange = vi.fn();
    const { type, press, text } = open({ onPermissionModeChange });
    type(typed);
    // Waits until each command of the agent is on offer. In the rows without commands there is
    // nothing to wait for, and Enter comes at once.
    for (const name of names) await screen.findByRole('option', { name: `/${name}` });
    press('Enter');
    // A known command is completed and stays in the field, even from "/cont". Words such as
    // "/edit" at the end of a sentence go out as text, while "/comp" still becomes "/compact".
    expect([text(), onSubmit.mock.calls.map(([message]) => message)]).toEqual([left, sent]);
    expect(onPermissionModeChange).not.toHaveBeenCalled();
  });

  it('leads up from a menu in which nothing is chosen to its last row', () => {
    const { type, press } = open({ onPermissionModeChange: () => {} });
    // Explore, Execute and Compact Context.
    type('/x');
    // With nothing chosen, going up wraps round to the last of the three rows, so Enter runs
    // Compact Context.
    press('ArrowUp');
    press('Enter');
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith('/compact');
  });

  it.each([
    ['anthropic', ['Compact Context', '/deploy']],
    ['pi', ['Compact Context']],
    ['cursor', []],
  ])('offers only commands that the agent of %s takes', async (providerType, offered) => {
    // The slug equals currentConnection below, which is how the composer finds the type of the
    // provider.
    const shell = { workspaces: [], llmConnections: [{ slug: 'own', providerType }] };
    const { type } = open({ currentConnection: 'own' }, shell as unknown as AppShellContextType);
    // The awaited act() lets the answer with the agent's commands arrive before the rows are read.
    await act(async () => type('/'));
    expect(screen.queryAllByRole('option').map(({ textContent }) => textContent)).toEqual(offered);
  });

  it('switches a source on when its mention is sent, and off only when the user deletes one', () => {
    const onSourcesChange = vi.fn();
    const { paste, press } = open({ sources, onSourcesChange, hideSourceSelector: true });
    paste('[source:tracker]');
    press('Enter');
    // One call in all: the mention also leaves the field on sending, and that must not switch the
    // source off again.
    expect(onSourcesChange.mock.calls).toEqual([[['tracker']]]);
    paste('[source:tracker]');
    // One Backspace removes the whole mention. Here the user has deleted it, so the source goes
    // off.
    press('Backspace');
    expect(onSourcesChange).toHaveBeenLastCalledWith([]);
  });

  it('sends the skill of a project folder with the name that it shows', () => {
    const skill = { ...skills[0]!, source: 'project' as const };
    const { paste, press } = open({ skills: [skill] });
    paste('[skill:.agents:review] now');
    press('Enter');
    // The mention "[skill:.agents:review]" has 22 characters, hence the end. The label is the name
    // from the metadata, not the slug.
    const badge = expect.objectContaining({ type: 'skill', label: 'Review', start: 0, end: 22 });
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith(expect.anything(), undefined, ['review'], [badge]);
  });

  it('mentions a skill by its file where no mention can spell its folder', () => {
    const skill = { ...skills[0]!, slug: 'огляд', path: '/w/skills/огляд' };
    const { type, press, text } = open({ skills: [skill] });
    // The letters match the name "Review", as the slug holds none of them.
    type('@rev');
    press('Enter');
    // The slug has letters that a skill mention cannot hold, so the path of the skill with
    // SKILL.md behind it is mentioned as a file.
    expect(text()).toBe('[file:/w/skills/огляд/SKILL.md] ');
  });
});
