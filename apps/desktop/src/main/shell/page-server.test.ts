/*
 * Runs the page server on a temporary folder and talks to it over HTTP. Before each test the
 * folder gets a page and a script to serve, with other files beside them that must stay out of
 * reach. `ask` and `afterEach` use whatever `server` holds at that moment, so a test that restarts
 * has to close the old server and assign the new one. The port file lies in the same folder, so a
 * restart within a test finds its port again.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { earlierPagesOf, type PageServer, startPageServer } from './page-server.ts';

let folder: string;
let server: PageServer;
const start = () => startPageServer({ folder: join(folder, 'pages'), portFile: join(folder, 'port') });
/**
 * Not from `origin`, which keeps the remembered port even while the server listens on another.
 */
const portOf = ({ servedAt }: PageServer) => Number(servedAt.split(':')[1]);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'velto-pages-'));
  mkdirSync(join(folder, 'pages', 'assets'), { recursive: true });
  writeFileSync(join(folder, 'pages', 'index.html'), 'the page');
  writeFileSync(join(folder, 'pages', 'assets', 'x-1a2b.js'), 'script');
  writeFileSync(join(folder, 'secret.txt'), 'a file of the user');
  mkdirSync(join(folder, 'pages-of-others'));
  writeFileSync(join(folder, 'pages-of-others', 'index.html'), 'not ours');
  server = await start();
});
afterEach(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/** The path goes out as it is; `fetch` would tidy it up first. A kept line would lead on to a server that was closed. */
function ask(path: string, { host = `velto.localhost:${portOf(server)}`, method = 'GET' } = {}) {
  return new Promise<{ status?: number; text: string; cache?: string }>((resolve, reject) => {
    request({ host: '127.0.0.1', port: portOf(server), path, method, headers: { host }, agent: false }, (response) => {
      let text = '';
      response.on('data', (part) => (text += part));
      response.on('end', () =>
        resolve({ status: response.statusCode, text, cache: response.headers['cache-control'] }),
      );
    })
      .on('error', reject)
      .end();
  });
}

describe('the page server', () => {
  it('serves the built pages, and keeps hashed files for good', async () => {
    expect(await ask('/index.html?workspaceId=a')).toMatchObject({ status: 200, text: 'the page', cache: 'no-cache' });
    expect((await ask('/assets/x-1a2b.js')).cache).toContain('immutable');
  });

  it('goes on with its own pages when newer ones are built, until the next start', async () => {
    const [pages, page] = [join(folder, 'pages'), join(folder, 'pages', 'index.html')];
    // A rename keeps the modification time of `index.html`, by which the server recognizes its own
    // build in the other folder.
    renameSync(pages, earlierPagesOf(pages));
    expect((await ask('/index.html')).text).toBe('the page');
    mkdirSync(pages);
    writeFileSync(page, 'the new page');
    // Without this, both pages could carry the same time when written in quick succession, and the
    // new one would pass for the old.
    utimesSync(page, 1, 1);
    expect((await ask('/index.html')).text).toBe('the page');
    // The new folder has no such script, so it can only come from the earlier one.
    expect((await ask('/assets/x-1a2b.js')).text).toBe('script');
    server.close();
    server = await start();
    expect((await ask('/index.html')).text).toBe('the new page');
  });

  // URL parsing drops a plain `..`, so `/../secret.txt` becomes a missing file inside `pages`.
  // `..%2f` gets through that and fails the check on the decoded path. `/%` can't be decoded, and
  // `/` is the folder itself, not a file below it.
  it.each([
    '/../secret.txt',
    '/..%2fsecret.txt',
    '/assets/../../secret.txt',
    '/../pages-of-others/index.html',
    '/%',
    '/',
  ])('serves nothing else: %s', async (path) => {
    expect(await ask(path)).toMatchObject({ status: 404, text: '' });
  });

  it('sends a waiting start page on to another page of its own, once', async () => {
    writeFileSync(join(folder, 'pages', 'start.html'), 'starting');
    // Registered before the request goes out, and with the query, since the whole address after
    // the origin has to match.
    const next = server.nextRequest(`${server.origin}/start.html?app`);
    // Not awaited yet: the server holds the start page back for a moment, and `sendOn` must come
    // within it.
    const answer = ask('/start.html?app');
    const sendOn = await next;
    // A refused address leaves the request open, so the next call can still answer it.
    expect(sendOn('https://example.com/')).toBe(false);
    expect(sendOn(`${server.origin}/index.html`)).toBe(true);
    expect(sendOn(`${server.origin}/index.html`)).toBe(false);
    expect(await answer).toMatchObject({ status: 302, text: '' });
    expect(await ask('/start.html')).toMatchObject({ status: 200, text: 'starting' });
  });

  it('answers only under its own name, so that no site can pass it off as its own', async () => {
    expect((await ask('/index.html', { host: 'evil.example' })).status).toBe(404);
    expect((await ask('/index.html', { method: 'POST' })).status).toBe(404);
  });

  it('keeps its port, on which the storage of the pages hangs', async () => {
    const { origin } = server;
    server.close();
    server = await start();
    expect(server.origin).toBe(origin);
  });

  it('keeps its address while another program holds its port on either loopback address', async () => {
    const { origin } = server;
    const port = portOf(server);
    server.close();
    const other = createServer();
    await new Promise<void>((resolve) => other.listen(port, '::1', resolve));
    try {
      server = await start();
      expect(portOf(server)).not.toBe(port);
      expect(server.origin).toBe(origin);
      expect((await ask('/index.html')).text).toBe('the page');
    } finally {
      other.close();
    }
    // The port file still names the first port, so the server returns to it once it is free.
    server.close();
    server = await start();
    expect(portOf(server)).toBe(port);
  });
});
