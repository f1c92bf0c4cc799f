import { expect, it } from 'vitest';
import { limitResponse } from './response-text.ts';

const answer = (pieces: string[], type = 'application/json') =>
  new Response(ReadableStream.from(pieces.map((piece) => Buffer.from(piece))), { headers: { 'content-type': type } });
const event = `data: ${'x'.repeat(40)}\n\n`;

it.each([
  ['an answer within the limit', answer(['x'.repeat(99)]), true],
  ['an answer without an end', answer(Array(9).fill('x'.repeat(40))), false],
  ['many short events', answer(Array(9).fill(event), 'text/event-stream'), true],
  [
    'events whose last line comes later',
    answer(
      Array(9)
        .fill([event.slice(0, -1), '\n'])
        .flat(),
      'text/event-stream',
    ),
    true,
  ],
  ['an event of many short lines', answer(Array(9).fill('data:x\r\n'), 'text/event-stream'), false],
  ['an event without an end', answer(Array(9).fill('data: x'.repeat(9)), 'text/event-stream'), false],
])('reads %s: %s', async (_name, response, isRead) => {
  const text = limitResponse(response, 200).text();
  await (isRead ? expect(text).resolves.toContain('x') : expect(text).rejects.toThrow('longer than'));
});
