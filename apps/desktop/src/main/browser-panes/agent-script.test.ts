/*
 * Runs the wrapped script in a `vm` context whose `location` decides whether the guard lets it
 * through.
 */
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import { outsideTheApplication } from './agent-script.ts';

it.each([
  ['1 + 1 // two', 2],
  ['const a = 2; function twice(n) { return 2 * n; } twice(a)', 4],
])('gives the value of %j on a web page', (script, value) => {
  expect(runInNewContext(outsideTheApplication(script), { location: { hostname: 'shop.example' } })).toBe(value);
});

it.each(['send = 1', 'function send() {}', '} function send() {} {', 'let location = {}; send = 1'])(
  "leaves nothing of %j on a page that has just become the application's",
  (script) => {
    const page = { location: { hostname: 'velto.localhost' }, send: 'own' };
    // The third script fails to compile alone; the others meet the refusal, which a `let location`
    // inside the block can't shadow.
    expect(() => runInNewContext(outsideTheApplication(script), page)).toThrow(/No web page|Unexpected token/);
    expect(page.send).toBe('own');
  },
);
