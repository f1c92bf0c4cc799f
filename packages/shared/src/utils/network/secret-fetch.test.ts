import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { secretFetch } from './secret-fetch.ts';

interface Seen {
  key?: unknown;
  type?: string;
  method?: string;
  body: string;
}

const reached: Seen[] = [];

async function see(request: IncomingMessage): Promise<void> {
  const { method, headers } = request;
  reached.push({ key: headers['x-api-key'], type: headers['content-type'], method, body: await text(request) });
}

const home = createServer(async (request, response) => {
  const [, status, place] = request.url!.split('/');
  if (status === 'end') await see(request);
  const location = place === 'home' ? '/end' : `http://127.0.0.1:${portOf(elsewhere)}/`;
  response.writeHead(status === 'end' ? 200 : Number(status), { location }).end();
});
const elsewhere = createServer((request, response) => void see(request).then(() => response.end()));
const portOf = (server: typeof home) => (server.address() as AddressInfo).port;

beforeAll(async () => {
  for (const server of [home, elsewhere]) await once(server.listen(0, '127.0.0.1'), 'listening');
});
afterAll(() => [home, elsewhere].forEach((server) => server.close()));

const whole = { method: 'POST', type: 'application/json', body: '{}' };

test.each<[string, boolean, Seen | undefined]>([
  ['307/home', true, { ...whole, key: 'secret' }],
  ['303/home', true, { ...whole, key: 'secret', method: 'GET', body: '' }],
  ['307/elsewhere', false, { ...whole, key: undefined }],
  ['307/elsewhere', true, undefined],
  ['302/elsewhere', true, { ...whole, key: undefined, method: 'GET', body: '' }],
])('a redirect of %s with a secret body (%s) gives %j', async (path, isBodySecret, seen) => {
  reached.length = 0;
  const headers = { 'X-Api-Key': 'secret', 'Content-Type': 'application/json' };
  const request = { method: 'POST', headers, body: '{}', isBodySecret };
  const asked = secretFetch(`http://127.0.0.1:${portOf(home)}/${path}`, request);
  if (seen) await asked;
  else await expect(asked).rejects.toThrow(`leads on to http://127.0.0.1:${portOf(elsewhere)}`);
  expect(reached).toEqual(seen ? [seen] : []);
});
