/*
 * Drives `Dictation` and its hooks with a stubbed microphone, and checks `placeDictated` on plain
 * strings. Each test decides when permission is granted, when a chunk of sound arrives and when a
 * reading is answered, so it can act in between. `stubMicrophone` replaces the browser's globals,
 * which are restored after each test, and `setUp` starts a dictation on top of it.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../../shared/types.ts';
import { seemsUnused } from '../../../lib/sessions/unused-chats.ts';
import { toast } from '../../ui/toaster.tsx';
import { Dictation, placeDictated } from './dictation.ts';
import { useDictation, useDictationInto } from './use-dictation.ts';

afterEach(() => void vi.unstubAllGlobals());

function stubMicrophone() {
  const track = Object.assign(new EventTarget(), { stop: vi.fn() });
  // Stays open until `allow` is called, so that a test can end the dictation while the browser is
  // still asking.
  const permission = Promise.withResolvers<unknown>();
  const recorder = Object.assign(new EventTarget(), {
    start: vi.fn(),
    // The event is dispatched synchronously, so the final reading is already under way or waiting
    // when `end` returns.
    stop: () => recorder.dispatchEvent(new Event('stop')),
  });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: () => permission.promise } });
  // An arrow function could not be called with `new`. As this one returns an object, `new` yields
  // the shared recorder.
  vi.stubGlobal('MediaRecorder', function MediaRecorder() {
    return recorder;
  });
  const allow = () => permission.resolve({ getTracks: () => [track] });
  const speak = () => recorder.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }));
  return { track, recorder, allow, speak };
}

function setUp() {
  const { allow: permit, ...microphone } = stubMicrophone();
  // Holds one resolver for each call of `transcribe`, so its length tells how many readings have
  // begun.
  const readings: ((text: string | Promise<string>) => void)[] = [];
  const [onText, onState, onError] = [vi.fn(), vi.fn(), vi.fn()];
  const transcribe = () => new Promise<string>((resolve) => readings.push(resolve));
  const dictation = new Dictation({ onText, transcribe, onState, onError });
  const started = dictation.start();
  // Awaiting this waits for the whole of `start`, so the listeners are attached before a test
  // speaks.
  const allow = () => {
    permit();
    return started;
  };
  return { ...microphone, dictation, readings, onText, onState, onError, allow };
}

it('stops a microphone that is granted too late', async () => {
  const { dictation, track, recorder, allow } = setUp();
  dictation.end('discard');
  await allow();
  expect(track.stop).toHaveBeenCalled();
  expect(recorder.start).not.toHaveBeenCalled();
});

it('reads one at a time, and lets the final text replace a late preview', async () => {
  const { dictation, track, readings, onText, allow, speak } = setUp();
  await allow();
  speak();
  speak();
  dictation.end('keep');
  expect(track.stop).toHaveBeenCalled();
  // The second chunk came during the first reading and started none, and the final reading waits
  // for that first one.
  expect(readings).toHaveLength(1);
  readings[0]!('hello');
  await vi.waitFor(() => expect(readings).toHaveLength(2));
  readings[1]!(' hello world ');
  // The blanks are trimmed, and the second argument names the preview that the final text
  // replaces.
  await vi.waitFor(() => expect(onText).toHaveBeenLastCalledWith('hello world', 'hello'));
});

it('ends when nothing can be read, before all is spoken in vain', async () => {
  const { readings, onState, onError, allow, speak } = setUp();
  await allow();
  speak();
  // Resolving with a rejected promise makes the reading itself fail.
  readings[0]!(Promise.reject(new Error('no speech model')));
  await vi.waitFor(() => expect(readings).toHaveLength(2));
  readings[1]!(Promise.reject(new Error('no speech model')));
  await vi.waitFor(() => expect(onState).toHaveBeenLastCalledWith('idle'));
  // The first failure only ends the recording. The final reading then tries once more, and its
  // failure is the one that is told.
  expect(onError).toHaveBeenCalledOnce();
});

it('reads what a microphone has heard that is unplugged', async () => {
  const { track, readings, onText, allow, speak } = setUp();
  await allow();
  speak();
  // An empty preview is not handed over, so the final text below has nothing to replace.
  readings[0]!('');
  track.dispatchEvent(new Event('ended'));
  await vi.waitFor(() => expect(readings).toHaveLength(2));
  readings[1]!('hello');
  await vi.waitFor(() => expect(onText).toHaveBeenLastCalledWith('hello', undefined));
});

it('can be given up while it reads, and adds nothing later on', async () => {
  const { dictation, readings, onText, onState, allow, speak } = setUp();
  await allow();
  speak();
  readings[0]!('hello');
  await vi.waitFor(() => expect(onText).toHaveBeenCalledOnce());
  dictation.end('keep');
  await vi.waitFor(() => expect(readings).toHaveLength(2));
  dictation.end('discard');
  expect(onState).toHaveBeenLastCalledWith('idle');
  onState.mockClear();
  readings[1]!('hello world');
  // A timer runs after the pending promise callbacks, so a late text would have arrived by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onText).toHaveBeenCalledOnce();
  expect(onState).not.toHaveBeenCalled();
});

it('tells of words that were lost, also when their composer is gone', async () => {
  const { allow, speak } = stubMicrophone();
  const refuse = () => Promise.reject(new Error('no speech model'));
  vi.stubGlobal('desktopAPI', { isChannelAvailable: () => true, transcribeVoice: refuse });
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  const { result, unmount } = renderHook(() => useDictation(vi.fn()));
  allow();
  await act(() => result.current.start());
  speak();
  // Unmounting ends the recording with `keep`, so a last reading still runs and its failure is
  // told without the component.
  unmount();
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
});

it('keeps a new chat whose first words are still being read', async () => {
  const { allow } = stubMicrophone();
  vi.stubGlobal('desktopAPI', { isChannelAvailable: () => true });
  const chat = { id: 'new', messages: [] as unknown[], begunWith: [] as string[] } as Session;
  const { result } = renderHook(() => useDictationInto({ current: null }, chat.id));
  allow();
  await act(() => result.current.start());
  expect(seemsUnused(chat)).toBe(false);
});

it('replaces its own preview, not the same word further on', () => {
  const preview = placeDictated('So I am late', 3, 'I');
  // The preview is looked for at the caret first and found at 3. A search from the end would hit
  // the other "I" at 5.
  expect(placeDictated(preview.text, preview.caret, 'I think', 'I').text).toBe('So I think I am late');
  expect(placeDictated(preview.text, preview.caret, '', 'I').text).toBe('So I am late');
});

it('puts blanks around what it heard, but none into Japanese', () => {
  expect(placeDictated('Waterroses, please', 5, 'the').text).toBe('Water the roses, please');
  expect(placeDictated('こんにちは。元気？', 6, '今日は').text).toBe('こんにちは。今日は元気？');
});

it('leaves a preview alone that the user has edited', () => {
  // Nothing ends at caret 0, so the last "hello" in the text is taken, at 4.
  expect(placeDictated('Say hello', 0, 'hello world', 'hello').text).toBe('Say hello world');
  // "hello" is no longer there, so the new text goes in at the caret, behind a blank.
  expect(placeDictated('Say hullo', 9, 'hello world', 'hello').text).toBe('Say hullo hello world');
});
