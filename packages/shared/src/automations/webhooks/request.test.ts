/*
 * Sends webhook requests to real servers on the local machine and checks what arrives and what is
 * reported. Between them the tests cover how keys are kept out of messages and away from other
 * servers, and how text in any script gets through headers and logins.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { executeWebhookRequest } from './request.ts';

async function listen(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free one, so tests can run side by side.
  const server = createServer(listener).listen(0, '127.0.0.1');
  // `close` alone would wait for connections that are kept alive, so these are ended as well.
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('an address that lacks its "https://" is named, not quoted, where it is a key', async () => {
  const env = { VELTO_WH_HOOK: 'hooks.example/hush' };
  // The value is needed twice: `env` feeds the expansion, and the process environment tells which
  // values have to be hidden.
  vi.stubEnv('VELTO_WH_HOOK', env.VELTO_WH_HOOK);
  const result = await executeWebhookRequest({ type: 'webhook', url: '$VELTO_WH_HOOK' }, { env });
  expect(result).toMatchObject({
    url: '$VELTO_WH_HOOK',
    error: 'Invalid URL after variable expansion: "$VELTO_WH_HOOK"',
  });
});

test.each([
  ['$VELTO_WH_KEY', []],
  ['$NAME', ['{"token":"a \\"name\\""}']],
])('another server that the service leads on to gets a body with %s: %j', async (token, expected) => {
  // The quotation marks matter: in a JSON body the key appears escaped, and it has to be
  // recognised in that form.
  vi.stubEnv('VELTO_WH_KEY', 'a "key"');
  const received: string[] = [];
  const elsewhere = await listen((request, response) => {
    void text(request).then((body) => response.end(String(received.push(body))));
  });
  // A 307 asks for the same method and body at the new address, so following it would hand the
  // body to the other server.
  const url = await listen((_request, response) => void response.writeHead(307, { location: elsewhere }).end());
  const env = { NAME: 'a "name"', VELTO_WH_KEY: 'a "key"' };
  const { success } = await executeWebhookRequest({ type: 'webhook', url, body: { token } }, { env });
  expect([received, success]).toEqual([expected, expected.length > 0]);
});

test('a header takes what an event brings, and a login its password, in any script', async () => {
  const url = await listen(({ headers: { title, authorization = '' } }, response) => {
    // Undoes the Base64 and reads the bytes as UTF-8, which gives back "ola:żółć" only if the
    // login was encoded that way.
    const login = Buffer.from(authorization.replace('Basic ', ''), 'base64');
    response.end(`${Buffer.from(String(title), 'latin1')} ${login}`);
  });
  const auth = { type: 'basic', username: 'ola', password: 'żółć' } as const;
  const action = { type: 'webhook', url, auth, headers: { Title: '$NAME' }, captureResponse: true } as const;
  const result = await executeWebhookRequest(action, { env: { NAME: 'Отчёт für 売上' } });
  expect(result).toMatchObject({ success: true, responseBody: 'Отчёт für 売上 ola:żółć' });
});
