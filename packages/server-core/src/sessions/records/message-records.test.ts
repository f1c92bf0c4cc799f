/*
 * Checks three helpers whose results depend on the order of messages or text: which failure is
 * reported, what comes first in a message with files, and when the next message needs a briefing.
 */
import type { Message } from '@velto/core/index';
import { expect, it } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { createMessage, lastFailure, needsBriefing, textWithFiles } from './message-records.ts';

const refused = { errorTitle: 'Invalid Request', errorOriginal: 'API Error: 400 No pictures, please.' };

// The first text is no JSON, so it is passed on whole. The second loses its "Rate Limited: "
// prefix; the third has no title to remove.
it.each([
  ['Invalid Request: The API rejected this request.', refused, 'API Error: 400 No pictures, please.'],
  ['Rate Limited: Too many.', { errorTitle: 'Rate Limited', errorOriginal: 'API Error: 429 {}' }, 'Too many.'],
  ['Cut off', {}, 'Cut off'],
])('says of %j what the user can act on', (content, fields, expected) => {
  const messages = [createMessage('assistant', 'Earlier'), createMessage('error', quote(content).words, fields)];
  expect(lastFailure(messages)?.words).toBe(expected);
  expect(lastFailure([...messages, createMessage('assistant', 'Later')])).toBeUndefined();
});

// The shorter part goes first: one file's lines before 3,000 characters of text, but a short
// question before some 1,600 characters about 20 files.
it.each([
  [1, 'Long. '.repeat(500), /Stored at: .*a\.png/],
  [20, 'Which is the best?', /Which is the best\?/],
])('names %i files and what was said of them before the text may be cut', (count, content, expected) => {
  const storedPath = '/home/somebody/sessions/a/attachments/a.png';
  const attachments = Array.from({ length: count }, () => ({ id: 'a', type: 'image', name: 'a.png', storedPath }));
  const message = createMessage('user', content, { attachments } as Partial<Message>);
  expect(textWithFiles(message).slice(0, 500)).toMatch(expected);
});

it.each([
  [[], 'Hello', true],
  [[], '/clear', false],
  [['Hello'], 'And now?', false],
  [['Hello'], '/clear And now?', true],
  [['Hello', '/clear'], 'And now?', true],
  [['Hello', '/clear', 'And now?'], 'Then?', false],
])('after %j, whether %j brings what a first message does while the agent is at work: %s', (asked, next, expected) => {
  // Only the first message is answered; the others wait behind "Hi". With "/clear" last among them
  // the next message needs a briefing, but not once "And now?" waits after it.
  const [first, ...waiting] = asked.map((text) => createMessage('user', text));
  const messages = first ? [first, createMessage('assistant', 'Hi'), ...waiting] : [];
  expect(needsBriefing(messages, next)).toBe(expected);
});
