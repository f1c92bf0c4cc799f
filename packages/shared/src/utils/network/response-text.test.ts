import { expect, it } from 'vitest';
import { limitResponse } from './response-text.ts';

const answer = (pieces: string[], type = 'application/json') =>
  new Response(ReadableStream.from(pieces.map((piece) => Buffer.from(piece))), { headers: { 'content-type': type } });
const event = `data: ${'x'.repeat(40)}\n\n`;

it.each([
  ['an answer within the limit', answer(['x'.repeat(99)]), true],
  ['an answer without an end', answer(Array(9).fill('x'.repeat(40))), false],
  ['many short events', answer(Array(9).fill(event), 'text/event-stream'), true],
  ['an event without an end', answer(Array(9).fill('data: x'.repeat(9)), 'text/event-stream'), false],
])('reads %s: %s', async (_name, response, isRead) => {
  const text = limitResponse(response, 100).text();
  await (isRead ? expect(text).resolves.toContain('x') : expect(text).rejects.toThrow('longer than'));
});
