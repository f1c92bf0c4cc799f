import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type PageServer, startPageServer } from '../page-server.ts';
import type { Page } from '../types.ts';
import { ChromiumShell } from './chromium-shell.ts';

const folder = mkdtempSync(join(tmpdir(), 'velto-shell-'));
const exit = vi.fn<() => void>();
let server: PageServer;
let shell: ChromiumShell;

const html = `<!doctype html><link rel="icon" href="data:,"><title>own title</title>
  <a id="away" href="https://example.com/away">away</a><a id="blank" target="_blank" href="https://example.com/new">new</a>
  <img id="image" src="picture://one"><input id="field">`;

const makeShell = () =>
  new ChromiumShell({
    executable: process.env.VELTO_BROWSER || 'chromium',
    folder,
    startUrl: `${server.origin}/start.html`,
    servedAt: server.servedAt,
    nextRequest: server.nextRequest,
    visible: false,
    launcher: { name: 'Velto', command: ['velto'], folder, env: {} },
    lock: { release: () => {} },
    log: (_level, ...values) => console.error(...values),
    exit,
  });

beforeAll(async () => {
  mkdirSync(join(folder, 'pages'));
  writeFileSync(join(folder, 'pages', 'index.html'), html);
  server = await startPageServer({ folder: join(folder, 'pages'), portFile: join(folder, 'port') });
  shell = makeShell();
  shell.serveImages('picture', async () => ({
    type: 'image/svg+xml',
    data: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>'),
  }));
});

afterAll(async () => {
  await shell.quit();
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const bridge = (id: number) => `(native) => {
  globalThis.bridgeOf = ${id};
  globalThis.native = native;
}`;

async function open(): Promise<Page> {
  const loaded = Promise.withResolvers<void>();
  const page = await shell.open({
    url: `${server.origin}/index.html`,
    bounds: { width: 700, height: 500 },
    profile: 'app',
    bridge,
    onCreated: (created) => created.on('loaded', loaded.resolve),
  });
  await loaded.promise;
  return page;
}

async function evaluate(page: Page, expression: string): Promise<unknown> {
  const options = { expression, awaitPromise: true, returnByValue: true };
  const { result } = (await page.cdp('Runtime.evaluate', options)) as { result: { value?: unknown } };
  return result.value;
}

const nextEvent = (page: Page, event: Parameters<Page['on']>[0]) =>
  new Promise<unknown[]>((resolve) => {
    const stop = page.on(event, (...args) => {
      stop();
      resolve(args);
    });
  });

/** The browser is our own child process, so this finds no other one. */
function signalBrowser(signal: NodeJS.Signals): void {
  const listed = execFileSync('ps', ['-o', 'pid=,args=', '--ppid', String(process.pid)], { encoding: 'utf8' });
  const line = listed.split('\n').find((text) => text.includes(`--user-data-dir=${join(folder, 'app')}`));
  process.kill(Number.parseInt(line!, 10), signal);
}

it("signs a pane in at the user's proxy", async () => {
  const proxy = createServer(({ headers }, response) => {
    const isSignedIn = headers['proxy-authorization'] === `Basic ${btoa('me:p@ss')}`;
    if (isSignedIn) response.writeHead(200, { 'Content-Type': 'text/html' }).end('<title>let through</title>');
    else response.writeHead(407, { 'Proxy-Authenticate': 'Basic realm="office"' }).end();
  });
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    proxy.close();
    shell.setProxy(null);
  });
  shell.setProxy({ httpProxy: `http://me:p%40ss@127.0.0.1:${(proxy.address() as AddressInfo).port}` });
  const pane = await shell.open({ url: 'http://far.example/', bounds: { width: 700, height: 500 }, profile: 'pane' });
  onTestFinished(() => pane.destroy());
  await vi.waitFor(async () => expect(await evaluate(pane, 'document.title')).toBe('let through'), 30_000);
});

it('finds no window of its own that has the keys while the user is in a pane', async () => {
  const focused = Promise.withResolvers<void>();
  const pane = await shell.open({
    url: `${server.origin}/index.html`,
    bounds: { width: 700, height: 500 },
    profile: 'pane',
    bridge,
    onCreated: (created) => created.on('focus', focused.resolve),
  });
  onTestFinished(() => pane.destroy());
  await focused.promise;
  expect(shell.focused()).toBeNull();
});

it("sends a window's pictures through the proxy, but not its own page", async () => {
  const signedIn: unknown[] = [];
  const proxy = createServer((_request, response) => response.writeHead(502).end());
  proxy.on('connect', ({ url, headers }, socket) => {
    const isSignedIn = headers['proxy-authorization'] === `Basic ${btoa('me:secret')}`;
    if (isSignedIn) signedIn.push(url);
    const answer = isSignedIn ? '502 Bad Gateway' : '407 Who\r\nProxy-Authenticate: Basic realm="office"';
    socket.on('error', () => {}).end(`HTTP/1.1 ${answer}\r\nConnection: close\r\n\r\n`);
  });
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    proxy.close();
    shell.setProxy(null);
  });
  const address = `http://me:secret@127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  shell.setProxy({ httpProxy: address, httpsProxy: address });
  const page = await open();
  // The next window must not come into this browser, which keeps its proxy.
  onTestFinished(async () => {
    const closed = Promise.withResolvers<void>();
    const stop = shell.on('all-closed', closed.resolve);
    page.destroy();
    await closed.promise.finally(stop);
  });
  await evaluate(page, `image.src = 'https://far.example/picture.png'`);
  // Once to sign in, once for the picture.
  await vi.waitFor(() => expect(signedIn.filter((to) => to === 'far.example:443').length).toBeGreaterThan(1), 30_000);
});

describe('a window in the real browser', () => {
  it('talks with its own bridge, and leaves nothing of it to frames', async () => {
    const first = await open();
    const second = await open();
    first.handle('add', (a, b) => (a as number) + (b as number));
    first.handle('fail', () => {
      throw new Error('refused');
    });
    expect(await evaluate(first, `native.invoke('add', 2, 3)`)).toBe(5);
    expect(await evaluate(first, `native.invoke('fail').catch((error) => error.message)`)).toBe('refused');
    expect(await evaluate(second, `native.invoke('add', 2, 3).catch((error) => error.message)`)).toContain('add');
    expect(await evaluate(second, 'bridgeOf')).toBe(second.id);

    await evaluate(first, `native.on('news', (text) => (globalThis.news = text))`);
    first.send('news', 'a "quoted" text');
    expect(await evaluate(first, 'news')).toBe('a "quoted" text');

    // The browser gives its binding to every frame; what is left of it there could speak for the window.
    const names = `Object.keys(document.body.appendChild(document.createElement('iframe')).contentWindow)`;
    expect(await evaluate(first, `${names}.filter((name) => name.startsWith('velto'))`)).toEqual([]);
    second.destroy();
  });

  it('stays on its pages and reports where it was asked to go', async () => {
    const [page] = shell.pages() as [Page];
    const left: unknown[] = [];
    const stop = page.on('will-leave', (url, how) => left.push([url, how]));
    await evaluate(page, `away.click(); blank.click(); open('https://example.com/opened'); location = 'mailto:a@b.c'`);
    await evaluate(page, '1');
    stop();
    expect(left).toEqual([
      ['https://example.com/away', 'navigation'],
      ['https://example.com/new', 'new-window'],
      ['https://example.com/opened', 'new-window'],
      ['mailto:a@b.c', 'navigation'],
    ]);
    expect(page.url()).toBe(`${server.origin}/index.html`);
    expect(await evaluate(page, 'image.naturalWidth')).toBe(30);
  });

  it('asks before it closes, and reloads without asking', async () => {
    const [page] = shell.pages() as [Page];
    const requests: string[] = [];
    const stop = page.on('close-request', (source) => requests.push(source));
    const reloaded = nextEvent(page, 'loaded');
    await page.reload();
    await reloaded;
    expect(requests).toEqual([]);
    const asked = nextEvent(page, 'close-request');
    // As its user does, of which no event tells.
    const { windowId } = (await page.cdp('Browser.getWindowForTarget')) as { windowId: number };
    await page.cdp('Browser.setWindowBounds', { windowId, bounds: { width: 700 } });
    // What the window's own close button does.
    await page.cdp('Page.close');
    expect(await asked).toEqual(['window-button']);
    expect(page.bounds().width).toBe(700);
    expect(await evaluate(page, '2')).toBe(2);
    stop();
  });

  it('asks also while its page hangs', async () => {
    const [page] = shell.pages() as [Page];
    const expression = 'getEventListeners(window).beforeunload?.length ?? 0';
    // Once another process answers for the page.
    await vi.waitFor(async () => {
      const answer = await page.cdp('Runtime.evaluate', { expression, includeCommandLineAPI: true });
      expect(answer).toMatchObject({ result: { value: 0 } });
    });
    await evaluate(page, 'void setTimeout(() => { while (true); })');
    await delay(200);
    const asked = vi.fn<(source: string) => void>();
    const stop = page.on('close-request', asked);
    await page.cdp('Page.close');
    await vi.waitFor(() => expect(asked).toHaveBeenCalledWith('window-button'));

    const key = { type: 'rawKeyDown', key: 'w', code: 'KeyW', windowsVirtualKeyCode: 87, modifiers: 2 };
    const pressing = setInterval(() => page.cdp('Input.dispatchKeyEvent', key).catch(() => {}), 500);
    await vi.waitFor(() => expect(asked).toHaveBeenCalledWith('keyboard-shortcut'));
    clearInterval(pressing);
    await page.cdp('Runtime.terminateExecution');
    // The page takes the earlier keys, too.
    await delay(200);
    stop();
    expect(await evaluate(page, '2')).toBe(2);
  });

  it('shows a message box whose buttons the page cannot press', async () => {
    const [page] = shell.pages() as [Page];
    const answer = shell.messageBox({ message: 'Delete it?', buttons: ['Cancel', 'Delete'], defaultId: 1 }, page);
    await vi.waitFor(async () => expect(await evaluate(page, 'document.activeElement.tagName')).toBe('DIV'));
    await page.cdp('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', code: 'Enter', text: '\r' });
    expect(await answer).toBe(1);
  });

  it('has the keys as soon as it got the focus, even where its document learns that later', async () => {
    const [page] = shell.pages() as [Page];
    await evaluate(page, `document.hasFocus = () => false; dispatchEvent(new Event('blur'))`);
    await vi.waitFor(() => expect(shell.focused()).toBeNull());
    await evaluate(page, `dispatchEvent(new Event('focus')); new Promise((told) => setTimeout(told))`);
    expect(shell.focused()).toBe(page);
    await evaluate(page, 'delete document.hasFocus');
  });

  it('has the keys again after its page crashed', async () => {
    const [page] = shell.pages() as [Page];
    page.focus();
    await vi.waitFor(() => expect(shell.focused()).toBe(page));
    const loaded = nextEvent(page, 'loaded');
    page.cdp('Page.crash').catch(() => {});
    await loaded;
    await vi.waitFor(async () => expect(await evaluate(page, 'document.hasFocus()')).toBe(true));
  });

  it('comes back with its id, place and bridge after the browser was killed', async () => {
    const [page] = shell.pages() as [Page];
    page.setBounds({ width: 640, height: 480 });
    await vi.waitFor(async () => expect(await evaluate(page, 'outerWidth')).toBe(640));
    const crashed = nextEvent(page, 'crashed');
    const loaded = nextEvent(page, 'loaded');
    signalBrowser('SIGKILL');
    await Promise.all([crashed, loaded]);
    expect(await evaluate(page, 'bridgeOf')).toBe(page.id);
    await vi.waitFor(async () => expect(await evaluate(page, 'outerWidth')).toBe(640));
  });

  it('lets a pane go anywhere, in a profile of its own', async () => {
    const [page] = shell.pages() as [Page];
    await evaluate(page, `localStorage.setItem('secret', 'ours')`);
    const loaded = Promise.withResolvers<void>();
    const options = {
      url: `${server.origin}/index.html`,
      bounds: { width: 800, height: 600 },
      profile: 'pane' as const,
    };
    const pane = await shell.open({ ...options, onCreated: (created) => created.on('loaded', loaded.resolve) });
    await loaded.promise;
    expect(await evaluate(pane, `localStorage.getItem('secret')`)).toBeNull();
    const ownNames = `Object.getOwnPropertyNames(globalThis).filter((name) => /^velto/.test(name))`;
    expect(await evaluate(pane, ownNames)).toEqual([]);
    const site = createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end('a site'));
    await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
    const navigated = nextEvent(pane, 'navigated');
    await evaluate(pane, `location = '${url}'`);
    expect(await navigated).toEqual([url]);
    site.close();
    pane.destroy();
  });

  it('ends the browser with its last window and starts it again for the next one', async () => {
    const closed = new Promise<void>((resolve) => shell.on('all-closed', resolve));
    for (const page of shell.pages()) page.destroy();
    await closed;
    const page = await open();
    expect(await evaluate(page, 'bridgeOf')).toBe(page.id);
  });

  it('keeps what its page stored last although a busy machine takes long to end the browser', async () => {
    const [page] = shell.pages() as [Page];
    await evaluate(page, `localStorage.setItem('last', 'kept')`);
    shell.on('before-quit', () => {
      signalBrowser('SIGSTOP');
      setTimeout(signalBrowser, 3500, 'SIGCONT');
    });
    await shell.quit();
    shell = makeShell();
    expect(await evaluate(await open(), `localStorage.getItem('last')`)).toBe('kept');
  });

  it('waits for what must be saved before it quits', async () => {
    const steps: string[] = [];
    shell.on('before-quit', async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      steps.push(`saved with ${shell.pages().length} window`);
    });
    exit.mockImplementation(() => steps.push('exit'));
    await shell.quit();
    expect(steps).toEqual(['saved with 1 window', 'exit']);
  });
});
