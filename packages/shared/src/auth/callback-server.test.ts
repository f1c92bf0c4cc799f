/*
 * Starts real callback servers on the loopback addresses, sends them requests with `fetch`, and
 * checks the status, the page and the query that the promise gives. Servers made through `start`
 * stand in a shared list that is emptied after each test, so a failed check leaves no port of
 * theirs taken. Two tests at the end deal with the choice of the port, and the one on language
 * draws the page without a server.
 */
import { createServer, type AddressInfo } from 'node:net';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { i18n } from '../i18n/instance.ts';
import { setupI18n } from '../i18n/setup.ts';
import { generateCallbackPage } from './callback-page.ts';
import { createCallbackServer, type CallbackServer } from './callback-server.ts';

const servers: CallbackServer[] = [];
const start = async (...args: Parameters<typeof createCallbackServer>) => {
  servers.push(await createCallbackServer(...args));
  return servers.at(-1)!;
};
afterEach(() => {
  // `splice(0)` empties the list while it hands out the servers, so none is closed again after a
  // later test.
  for (const server of servers.splice(0)) server.close();
});

it('waits for a request on one of its paths and gives its query', async () => {
  const { url, promise } = await start({ deeplinkUrl: 'velto://auth-callback' });
  expect((await fetch(`${url}/favicon.ico`)).status).toBe(404);
  // Of a parameter that comes twice, `Object.fromEntries` keeps the last: `code=a&code=b` gives
  // `b`.
  const page = await (await fetch(`${url}/callback?code=a&code=b&state=s`)).text();
  expect(page).toContain('<title>Velto - Authorization Complete</title>');
  expect(page).toContain('href="velto://auth-callback"');
  expect(await promise).toEqual({ query: { code: 'b', state: 's' } });
  // The answered redirect has closed the server, so a further connection is refused and `fetch`
  // throws, where a wrong path would still get a 404.
  await expect(fetch(`${url}/callback`)).rejects.toThrow();
});

it('waits on when the page of an earlier attempt is answered, or any page asks', async () => {
  const { url, promise, expect: expectState } = await start();
  // Neither query has a state or an error, so both get 400 even before a state is expected, and
  // the wait goes on.
  for (const query of ['', '?code=mine']) expect((await fetch(`${url}/callback${query}`)).status).toBe(400);
  expectState('second');
  const earlier = await fetch(`${url}/callback?code=a&state=first`);
  expect([earlier.status, await earlier.text()]).toEqual([400, expect.stringContaining('earlier attempt')]);
  await fetch(`${url}/callback?code=b&state=second`);
  expect(await promise).toEqual({ query: { code: 'b', state: 'second' } });
});

it('shows what the provider says as text, never as markup', async () => {
  const { url } = await start({ deeplinkUrl: 'velto://x' });
  // An error outweighs a code: the page reports a failure, shows the description instead of
  // `denied`, and drops the deep link.
  const page = await (await fetch(`${url}/callback?code=a&error=denied&error_description=%3Cscript%3Ex`)).text();
  expect(page).toContain('Authorization failed: &lt;script&gt;x');
  expect(page).not.toContain('<script>');
  expect(page).not.toContain('velto://x');
});

it("ends a sign-in in the user's language", async () => {
  await setupI18n().changeLanguage('de');
  // The language belongs to the shared `i18n` instance; left at German, it would change the texts
  // that later tests compare.
  onTestFinished(async () => void (await i18n.changeLanguage('en')));
  expect(generateCallbackPage({ title: 'Authorization Complete', isSuccess: true })).toContain('Anmeldung erfolgreich');
});

it('takes a port that is free on both loopback addresses, and serves both', async () => {
  const other = createServer();
  const isThere = await new Promise((resolve) =>
    other.once('error', () => resolve(false)).listen(0, '::1', () => resolve(true)),
  );
  // Without IPv6 there is nothing to occupy, and the test ends here.
  if (!isThere) return;
  const { port } = other.address() as AddressInfo;
  await expect(createCallbackServer({ port })).rejects.toThrow('already in use');
  await new Promise((resolve) => other.close(resolve));
  await start({ port });
  for (const host of ['127.0.0.1', '[::1]']) expect((await fetch(`http://${host}:${port}/x`)).status).toBe(404);
});

it('takes the next free port, but never another than the one it must have', async () => {
  const [first, second] = [await start(), await start()];
  const port = Number(new URL(first.url).port);
  // Not always a greater one: tests beside this free theirs meanwhile.
  expect(Number(new URL(second.url).port)).not.toBe(port);
  await expect(createCallbackServer({ port })).rejects.toThrow(`Port ${port} is already in use`);
});
