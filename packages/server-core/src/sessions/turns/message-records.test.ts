/*
 * Checks which words of a stored error are shown as the failure, and that nothing is shown once an
 * answer follows it.
 */
import { expect, it } from 'vitest';
import { createMessage, lastFailure } from './message-records.ts';

const refused = { errorTitle: 'Invalid Request', errorOriginal: 'API Error: 400 No pictures, please.' };

// Only the first row yields errorOriginal; the second just loses its title, so "Rate Limited: Too
// many." becomes "Too many."
it.each([
  ['Invalid Request: The API rejected this request.', refused, 'API Error: 400 No pictures, please.'],
  ['Rate Limited: Too many.', { errorTitle: 'Rate Limited', errorOriginal: 'API Error: 429 {}' }, 'Too many.'],
  ['Cut off', {}, 'Cut off'],
])('says of %j what the user can act on', (content, fields, expected) => {
  const messages = [createMessage('assistant', 'Earlier'), createMessage('error', content, fields)];
  expect(lastFailure(messages)).toBe(expected);
  expect(lastFailure([...messages, createMessage('assistant', 'Later')])).toBeUndefined();
});
