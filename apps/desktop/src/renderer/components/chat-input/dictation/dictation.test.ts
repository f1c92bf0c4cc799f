import { afterEach, expect, it, vi } from 'vitest';
import { Dictation, placeDictated } from './dictation.ts';

afterEach(() => void vi.unstubAllGlobals());

function setUp() {
  const track = { stop: vi.fn() };
  const permission = Promise.withResolvers<unknown>();
  const recorder = Object.assign(new EventTarget(), {
    start: vi.fn(),
    stop: () => recorder.dispatchEvent(new Event('stop')),
  });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: () => permission.promise } });
  vi.stubGlobal('MediaRecorder', function MediaRecorder() {
    return recorder;
  });
  const readings: ((text: string) => void)[] = [];
  const onText = vi.fn();
  const transcribe = () => new Promise<string>((resolve) => readings.push(resolve));
  const dictation = new Dictation({ onText, transcribe, onState: vi.fn(), onError: vi.fn() });
  const started = dictation.start();
  const allow = () => {
    permission.resolve({ getTracks: () => [track] });
    return started;
  };
  const speak = () => recorder.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }));
  return { dictation, track, recorder, readings, onText, allow, speak };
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
  expect(readings).toHaveLength(1);
  readings[0]!('hello');
  await vi.waitFor(() => expect(readings).toHaveLength(2));
  readings[1]!(' hello world ');
  await vi.waitFor(() => expect(onText).toHaveBeenLastCalledWith('hello world', 'hello'));
});

it('leaves a preview alone that the user has edited', () => {
  expect(placeDictated('Say hello', 0, 'hello world', 'hello').text).toBe('Say hello world');
  expect(placeDictated('Say hullo', 9, 'hello world', 'hello').text).toBe('Say hullo hello world');
});
