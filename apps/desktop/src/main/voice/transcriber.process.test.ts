/*
 * Runs the transcriber against real child processes. Most tests write a small executable into a
 * temporary folder, pass its path as VELTO_UV, and steer it by the text that stands in the
 * recording. The worker's replies then show which process answered, which file it read and what
 * happens when it crashes or stays silent. Tests about time limits fake only the timeouts, so
 * processes and files go on working in real time.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setupI18n } from '@velto/shared/i18n/setup';
import { afterAll, afterEach, expect, it, vi } from 'vitest';
import { APP_FOLDER } from '../host/paths.ts';
import { Transcriber } from './transcriber.ts';

const folder = mkdtempSync(join(tmpdir(), 'transcriber-'));
const VELTO_SCRIPTS = join(APP_FOLDER, 'resources', 'scripts');
let transcriber: Transcriber;
afterEach(() => {
  transcriber.dispose();
  vi.useRealTimers();
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Takes one JSON request per line. The recording's text picks the reply: "crash" exits with 1, a
 * text that starts with a slash creates that file and gets no answer, "where" and "who" give the
 * path and the process id, anything else is echoed. The three lines before each answer must not be
 * taken for the answer.
 */
const WORKER = `#!${process.execPath}
const { readFileSync } = require('node:fs');
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { audio, language } = JSON.parse(line);
  const said = readFileSync(audio, 'utf8');
  if (said === 'crash') process.exit(1);
  if (said.startsWith('/')) return require('node:fs').writeFileSync(said, '');
  console.log('Loading\\n{broken\\n{"ready":true}');
  console.log(JSON.stringify({ text: { where: audio, who: String(process.pid) }[said] ?? said, language }));
});`;

function start(program: string): void {
  const VELTO_UV = join(mkdtempSync(join(folder, 'uv-')), 'uv');
  writeFileSync(VELTO_UV, program, { mode: 0o755 });
  transcriber = new Transcriber({ VELTO_UV, VELTO_SCRIPTS });
}

const say = (text: string, more = {}) => transcriber.transcribe({ clientId: 'a', audio: Buffer.from(text), ...more });
/**
 * Turns a rejection into its message, so that Promise.all can compare answers and errors in one
 * list.
 */
const outcome = (text: string, more = {}) =>
  say(text, more).then(
    (transcript) => transcript.text,
    (error: Error) => error.message,
  );

it('answers each recording by itself, and drops one that a newer one has overtaken', async () => {
  start(WORKER);
  // The first recording leaves the queue at once and is at work when "two" arrives. "three"
  // therefore overtakes only "two", and client b is not touched.
  const outcomes = [outcome(' one '), outcome('two'), outcome('other', { clientId: 'b' }), outcome('three')];
  expect(await Promise.all(outcomes)).toEqual(['one', expect.stringContaining('newer'), 'other', 'three']);
  expect(await say(' ')).toEqual({ text: '' });
  const { text: path, language } = await say('where', { mimeType: 'audio/x-m4a', language: 'de' });
  expect([path.slice(-13), language, existsSync(dirname(path))]).toEqual(['recording.mp4', 'de', false]);
});

it('starts a new process after a crash', async () => {
  start(WORKER);
  expect(await Promise.all([outcome('crash'), outcome('again')])).toEqual(['The transcriber stopped (1).', 'again']);
});

it('gives a late answer to nobody, and ends an idle process', async () => {
  // Immediates and the worker's input and output stay real; only the time limits are moved by
  // hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  start(WORKER);
  const late = outcome('late');
  // This runs out before the process has even started, so the worker still gets "late" and its
  // answer finds a promise that is already settled.
  vi.advanceTimersByTime(300_000);
  expect(await late).toContain('took too long');
  const first = await outcome('who');
  expect(first).toMatch(/^\d+$/);
  expect(await outcome('who')).toBe(first);
  vi.advanceTimersByTime(600_000);
  expect(await outcome('who')).not.toBe(first);
});

it('ends a process that answers no more', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  start(WORKER);
  const first = await outcome('who');
  const mark = join(folder, 'heard');
  const unanswered = outcome(mark);
  // The file shows that the worker has the request. Only then does the time run out on a process
  // that owes an answer.
  while (!existsSync(mark)) await new Promise(setImmediate);
  vi.advanceTimersByTime(300_000);
  expect(await unanswered).toContain('took too long');
  const second = await outcome('who');
  expect(second).toMatch(/^\d+$/);
  expect(second).not.toBe(first);
});

it('says how to get uv', async () => {
  await setupI18n().changeLanguage('en');
  transcriber = new Transcriber({ VELTO_UV: join(folder, 'missing') });
  expect(await outcome('hello')).toMatch(/^Dictation needs uv.*https:/);
});

it.skipIf(spawnSync('python3', ['--version']).status !== 0)('speaks with the shipped script', async () => {
  // Takes the place of the speech library. It prints JSON of its own, which must not pass for an
  // answer, and fails on an empty recording.
  const model = `
from types import SimpleNamespace as Record
class WhisperModel:
    def __init__(self, name, **options): print('{"text": "noise"}')
    def transcribe(self, path, language, **options):
        said = open(path, encoding="utf-8").read()
        if not said: raise ValueError("No sound in it")
        return [Record(text=said)], Record(language=language)
`;
  writeFileSync(join(folder, 'faster_whisper.py'), model);
  // Drops the first two arguments and gives the rest to python3, which finds the fake module
  // through PYTHONPATH.
  start(`#!/bin/sh\nshift 2\nPYTHONPATH='${folder}' exec python3 "$@"`);
  expect(await outcome('')).toBe('No sound in it');
  expect(await say('你好', { language: 'zh-Hans' })).toMatchObject({ text: '你好', language: 'zh' });
});
