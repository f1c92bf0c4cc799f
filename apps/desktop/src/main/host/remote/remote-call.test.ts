import { expect, it } from 'vitest';
import { connectToRemote } from './remote-call.ts';

it.each(['ws://far.invalid:9100', 'HTTP://far.invalid', 'ws://localhost.far.invalid'])(
  'sends no token in clear to %s',
  async (url) => {
    expect(await connectToRemote(url, 'token')).toEqual({ client: null, error: expect.stringContaining('Use wss://') });
  },
);
