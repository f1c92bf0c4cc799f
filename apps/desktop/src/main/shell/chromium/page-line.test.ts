/*
 * Checks that a handler runs only for messages with the secret, which is read from the script's
 * text.
 */
import { expect, it, vi } from 'vitest';
import { PageLine } from './page-line.ts';

it('counts a message only with the secret of the top document', () => {
  const line = new PageLine(vi.fn(), vi.fn());
  const handler = vi.fn();
  line.handle('delete', handler);
  // The settings hold no nested object, so the shortest match up to a brace is whole JSON.
  const { secret } = JSON.parse(/\{"origin".*?\}/.exec(line.script('http://pages', true, undefined))![0]) as {
    secret: string;
  };
  const message = { kind: 'send', channel: 'delete', args: ['all'] };
  line.receive(JSON.stringify(message));
  line.receive(JSON.stringify({ ...message, secret: 'guessed' }));
  expect(handler).not.toHaveBeenCalled();
  line.receive(JSON.stringify({ ...message, secret }));
  expect(handler).toHaveBeenCalledWith('all');
});
