/*
 * Writes small session files into a temporary folder and runs the real search over them, so
 * ripgrep's pattern, the filtering of its output and the cutting of snippets are tested together.
 * One folder serves all tests: sessions written by an earlier test stay, and each search reads
 * them too. A new session must therefore not hold words that another test expects to find once or
 * not at all. The last test needs no folder, since it hands stored lines straight to the snippet
 * function.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createHeadlessPlatform } from '../platform/headless.ts';
import { extractSnippetFast } from './search-snippet.ts';
import { searchSessions, setSearchPlatform } from './session-search.ts';

let folder: string;

/**
 * `more` is spread last, so it can replace `type`, as for a plan. The key keeps its place, so
 * `type` still precedes `content` in the line.
 */
const user = (content: string, more = {}) => JSON.stringify({ id: 'm', type: 'user', content, ...more });

function writeSession(id: string, lines: string[]): void {
  mkdirSync(join(folder, id), { recursive: true });
  writeFileSync(join(folder, id, 'session.jsonl'), `${lines.join('\n')}\n`);
}

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-search-'));
  const logger = { info() {}, warn() {}, error() {}, debug() {} };
  setSearchPlatform({ ...createHeadlessPlatform({ appVersion: '1.0.0' }), logger });
  // This first line fits ripgrep's pattern, as it has a name and a type. Only its line number
  // keeps it out of the results.
  writeSession('named', [JSON.stringify({ name: 'a.b', type: 'user' }), user('nothing here')]);
  // `axb` would count as a second match here if the dot of the query were not escaped.
  writeSession('once', ['{}', user('the name is a.b'), user('axb')]);
  // The second line has its text before its type, which needs the other half of the pattern. It
  // adds 1 and not 2, because one match spans everything from the field to the type.
  writeSession('twice', ['{}', user('A.B'), JSON.stringify({ content: 'a.b and a.b', type: 'assistant' })]);
  // Each line fails another rule: an intermediate step, encoded data in the text, and a type that
  // is not searched.
  writeSession('noise', [
    '{}',
    user('a.b', { isIntermediate: true }),
    user('a.b base64,xyz'),
    JSON.stringify({ type: 'tool', content: 'a.b' }),
  ]);
});
afterAll(() => rmSync(folder, { recursive: true }));

it('finds text of the user and of final replies only, best session first', async () => {
  const results = await searchSessions('a.b', folder);
  expect(results.map(({ sessionId }) => sessionId)).toEqual(['twice', 'once']);
  // The matched text runs from the type marker to the query, so only its being a string is
  // checked.
  expect(results[1]).toEqual({
    sessionId: 'once',
    matchCount: 1,
    matches: [{ sessionId: 'once', lineNumber: 2, matchText: expect.any(String), snippet: 'the name is a.b' }],
  });
});

it.each(['say "yes"', String.raw`C:\temp`, 'as base64'])('finds %s', async (query) => {
  writeSession('marks', ['{}', user(String.raw`say "yes" in C:\temp as base64`)]);
  expect(await searchSessions(query, folder)).toMatchObject([{ sessionId: 'marks' }]);
});

it('finds the words of a plan', async () => {
  writeSession('plan', ['{}', user('Think'), user('Move the greenhouse', { type: 'plan' })]);
  expect(await searchSessions('greenhouse', folder)).toMatchObject([{ sessionId: 'plan', matchCount: 1 }]);
});

it('finds the words beside a picture and its name, but not its bytes', async () => {
  const attachments = [{ type: 'image', name: 'Meadow.png', thumbnailBase64: 'iVBORxqzAA==' }];
  // Encoded data rules out a line only when it is in `content`, so this icon must not hide the
  // message.
  const badges = [{ label: 'Draw', iconDataUrl: 'data:image/png;base64,iVBO' }];
  writeSession('picture', ['{}', user('Look at this', { attachments, badges })]);
  for (const words of ['look at', 'meadow']) {
    expect(await searchSessions(words, folder)).toMatchObject([{ sessionId: 'picture' }]);
  }
  expect(await searchSessions('xqz', folder)).toEqual([]);
});

it('finds what people read, and not how it is stored', async () => {
  const fields = { timestamp: 1, turnId: 't' };
  // Twelve steps are more than the ten matches that count for a session, so the answer is found
  // only if steps are dropped before counting.
  const steps = Array.from({ length: 12 }, () => user('What time is it?', { ...fields, isIntermediate: true }));
  // Stored, the line break is a backslash and an `n`, followed by `one`. The pattern takes an
  // escape as a pair, so `none` is not found.
  const others = Array.from({ length: 12 }, () => user('line\none', fields));
  writeSession('fields', ['{}', ...steps, ...others, user('Half past ten at a given time', fields)]);
  expect(await searchSessions('time', folder)).toMatchObject([{ sessionId: 'fields', matchCount: 1 }]);
  for (const word of ['content', 'turn', 'user', 'none']) expect(await searchSessions(word, folder)).toEqual([]);
});

it('finds text where a repository ignores the folder', async () => {
  // Ripgrep heeds `.gitignore` only inside a repository, hence the `.git` folder. Both stay for
  // the tests below.
  mkdirSync(join(folder, '.git'));
  writeFileSync(join(folder, '.gitignore'), '*');
  writeSession('ignored', ['{}', user('still here')]);
  expect(await searchSessions('still here', folder)).toMatchObject([{ sessionId: 'ignored' }]);
});

it('lets the search of another client run to its end', async () => {
  // The call has started ripgrep by the time it returns its promise, so both searches do overlap.
  const searching = searchSessions('a.b', folder, { clientId: 'one' });
  await searchSessions('axb', folder, { clientId: 'other' });
  expect(await searching).toHaveLength(2);
});

it('answers a search that a newer one ends', async () => {
  const [first, second] = await Promise.all([searchSessions('a.b', folder), searchSessions('axb', folder)]);
  // The ended search keeps what it had found by then, which may be nothing, one session or both.
  expect(first.length).toBeLessThanOrEqual(2);
  expect(second.map(({ sessionId }) => sessionId)).toEqual(['once']);
});

it('finds nothing for blanks and in a missing folder', async () => {
  expect(await searchSessions('  ', folder)).toEqual([]);
  expect(await searchSessions('a', join(folder, 'missing'))).toEqual([]);
});

it('cuts the snippet around the match', () => {
  const text = `${'x'.repeat(400)}needle${'y'.repeat(600)}`;
  const snippet = extractSnippetFast(user(text), 'NEEDLE');
  // The match is at 400 and the length is 150, so the cut starts at 400 - 75 = 325 and ends at
  // 475.
  expect(snippet).toBe(`...${text.slice(325, 475)}...`);
  expect(extractSnippetFast(user('one\n"two"'), 'two')).toBe('one "two"');
  expect(extractSnippetFast('{"content":[{"type":"text","text":"a block"}]}', 'block')).toBe('a block');
  expect(extractSnippetFast('{}', 'two')).toBe('');
});
