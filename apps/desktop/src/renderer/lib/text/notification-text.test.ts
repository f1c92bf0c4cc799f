/*
 * Checks which message a notification quotes, how its marks are removed and where a long body is
 * cut. Short message lists built by `message` go through the real functions, and each result is
 * compared as a whole string.
 */
import type { Message } from '@velto/core/index';
import { describe, expect, it } from 'vitest';
import { fitNotificationBody, getNotificationPreview } from './notification-text.ts';

const message = (role: Message['role'], content: string, isIntermediate = false): Message =>
  ({ id: content, role, content, timestamp: 1, isIntermediate }) as Message;

const words = 'Response interrupted';
const stopped = { ...message('info', words), said: { [words]: { key: 'engine.notice.interrupted' } } };

describe('notifications', () => {
  it('begin with the last answer, without its marks', () => {
    const answer = '## Done\n\n- **Two** files in `src`\n- see [the log](http://x)';
    const messages = [message('assistant', answer), message('assistant', 'on my way', true), message('tool', 'ls')];
    expect(getNotificationPreview(messages)).toBe('Done Two files in src see the log');
  });

  it.each([
    ['why it failed', message('error', 'Rate limited'), 'Rate limited'],
    ['what the agent asks', message('question-request', 'Which database?'), 'Which database?'],
    ['that it was stopped', stopped, 'Response interrupted'],
    ['nothing of an earlier answer', message('tool', 'ls'), ''],
  ])('tell %s', (_what, last, expected) => {
    // For `ls` the search has to stop at 'Ship it', which gives an empty text; if it went on, 'All
    // tests pass' would be reported for the wrong request.
    const earlier = [message('user', 'Test it'), message('assistant', 'All tests pass'), message('user', 'Ship it')];
    expect(getNotificationPreview([...earlier, message('assistant', 'on my way', true), last])).toBe(expected);
  });

  it.each([
    [100, 100, false],
    [101, 100, true],
  ])('of %i characters have %i', (length, expected, isCut) => {
    // The limit itself still fits: 100 stays whole, while 101 becomes 97 characters and three
    // dots, again 100.
    const body = fitNotificationBody('x'.repeat(length));
    expect([body.length, body.endsWith('...')]).toEqual([expected, isCut]);
  });
});
