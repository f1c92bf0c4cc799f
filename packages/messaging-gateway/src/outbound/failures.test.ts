import { expect, it } from 'vitest';
import { isPassing } from './failures.ts';

it.each([
  // What Discord's library throws when a line swallows all that is sent.
  [new DOMException('This operation was aborted', 'AbortError'), true],
  [Object.assign(new Error('unknown'), { status: 521 }), true],
  [new Error('An API error occurred: internal_error'), true],
  [Object.assign(new Error('Unknown Message'), { status: 404, code: 10008 }), false],
  [new Error('An API error occurred: msg_too_long'), false],
])('%s: may the same call succeed later? %s', (error, mayPass) => expect(isPassing(error)).toBe(mayPass));
