/*
 * Checks how the plain connection form turns into a trial, into a stored setup and back from a
 * stored connection. No server or page is involved, since the functions under test only map
 * values. The cases dwell on blanks around the input and on fields that count only together with
 * others.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import { describe, expect, it } from 'vitest';
import { fromConnection, isComplete, toConnectionSetup, toConnectionTest } from './connection-setup.ts';

const values = (apiKey: string, baseUrl = '', model = '') => ({ apiKey, baseUrl, model });

// A key is enough by itself, and without one the address must be on this machine. A bare
// `localhost` has no scheme, so it doesn't parse as a URL and yields no host.
describe('the form of a connection', () => {
  it.each([
    [values(' key '), true],
    [values('', 'https://example.com'), false],
    [values('', ' http://localhost:8080/v1 '), true],
    [values('', 'http://127.0.0.1'), true],
    [values('', 'localhost'), false],
  ])('%j is complete: %s', (form, expected) => expect(isComplete(form)).toBe(expected));

  // The model left over from an earlier address must vanish from both results, or the trial would
  // check something other than what is saved.
  it('names a model only together with its address, alike for the trial and for what is stored', () => {
    const plain = values(' key ', '', 'left over');
    expect(toConnectionSetup(plain)).toEqual({ slug: 'anthropic-api', credential: 'key', baseUrl: null });
    expect(toConnectionTest(plain)).toEqual({ provider: 'anthropic', apiKey: 'key' });
    const own = values('key', ' http://localhost:1 ', ' m ');
    const endpoint = { baseUrl: 'http://localhost:1', customEndpoint: { api: 'anthropic-messages' } };
    expect(toConnectionSetup(own, 'mine')).toMatchObject({
      slug: 'mine',
      ...endpoint,
      models: ['m'],
      defaultModel: 'm',
    });
    expect(toConnectionTest(own)).toMatchObject({ ...endpoint, model: 'm' });
  });

  it('never begins with the key that is stored', () => {
    const stored = { baseUrl: 'http://localhost:1', models: ['m'], defaultModel: 'm' } as LlmConnectionWithStatus;
    expect(fromConnection(stored)).toEqual(values('', 'http://localhost:1', 'm'));
    // With two models, or without an address, the model field stays empty even though a default is
    // stored.
    expect(fromConnection({ ...stored, models: ['m', 'n'] })).toEqual(values('', 'http://localhost:1'));
    expect(fromConnection({ ...stored, baseUrl: undefined })).toEqual(values(''));
  });
});
