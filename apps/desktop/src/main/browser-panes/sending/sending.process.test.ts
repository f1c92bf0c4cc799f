/*
 * Drives browser panes against a small local server and compares two records: what reached that
 * server, in `site.arrived`, and what the user was asked, in `asked`. The commands go through
 * `run`, whose confirm callback writes down each question and answers it with `isAllowed`, so no
 * by default. Before each test a new session opens the home page, waits for the request that this
 * page sends by itself, and then empties both records. The tests share the server, the panes and
 * the records, so they have to run one after another.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { createBrowserPaneFns } from '@velto/server-core/sessions/browser/pane-fns';
import type { BrowserSnapshot } from '@velto/session-tools-core/browser-pane-fns';
import { executeBrowserToolCommand } from '@velto/session-tools-core/browser/index';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { setPermissionMode } from '@velto/shared/permissions/mode-manager';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { startPanes } from '../panes-fixture.ts';
import { dispatchCapability } from '../remote-requests.ts';
import { TRIES } from './tries.ts';

let panes: Awaited<ReturnType<typeof startPanes>>;
let site: Awaited<ReturnType<typeof startSite>>;

/**
 * The token differs with each request, yet `readSending` keeps no such header, so two sends of the
 * same name still read as the same one.
 */
const SEND = `const send = (name, method = 'POST') =>
  fetch('/sent?' + name, { method, headers: { 'X-Csrf-Token': Math.random() } })`;
/**
 * The body names the page and where it was reached from, so it differs from one page to the next
 * although the address of the request stays the same.
 */
const VISIT = `fetch('/sent?visit', { method: 'POST', body: JSON.stringify({ url: location.href, from: document.referrer }) })`;
const PAGES: Record<string, string> = {
  '/': `<title>Home</title><script>${SEND}; const turn = (page) => send('page=' + page); turn(1)</script>
    <button onclick="send('published')">Publish</button><button onclick="turn(2)">Next</button>
    <button onclick="confirm('Really?') && send('deleted')">Delete</button>
    <button onclick="confirm('Sure?') && send('archived')">Archive</button>
    <select aria-label="State" onchange="send('state')"><option>Draft<option>Final</select>
    <a href="/act?removed">Remove item</a>
    <form method="post" action="/sent?form" onsubmit="setTimeout(() => merge.disabled = true)">
      <input name="title" aria-label="Title"><input type="hidden" name="csrf" value="1"><button id="merge">Merge</button></form>
    <form method="post" action="/sent?window" target="_blank"><button>Export</button></form>`,
  '/other': `<script>${SEND}; send('other')</script>`,
  '/visit': `<script>${VISIT}</script><a href="/visit?2">Further</a>`,
  '/send.js': `const send = (name) => fetch('/sent?' + name, { method: 'POST' });
    send('worker'); onconnect = () => send('shared'); onmessage = (event) => event.waitUntil?.(send('message'));
    oninstall = () => self.skipWaiting?.(); onactivate = (event) => event.waitUntil(clients.claim());
    onsync = () => send('sync'); onfetch = ({ request }) => void (request.url.includes('forwarded') && send('forwarded'))`,
};

/** Notes all that may have changed something. */
async function startSite() {
  // Emptied between tests by setting its length, since the handlers below hold on to this very
  // array. A plain GET leaves no entry, but "GET /act?removed" does, because that path stands for
  // a reading method that changes something.
  const arrived: string[] = [];
  const server = createServer(({ method = '', url = '' }, response) => {
    const [path = ''] = url.split('?', 1);
    if (method !== 'GET' || path === '/act') arrived.push(`${method} ${decodeURIComponent(url)}`);
    response.setHeader('Content-Type', path.endsWith('.js') ? 'text/javascript' : 'text/html');
    response.end(PAGES[path] ?? 'Done');
  });
  // Shares the port of the HTTP server, so that a page reaches it by its own `location.host`.
  const lines = new WebSocketServer({ server });
  lines.on('connection', (line) => line.on('message', (text) => arrived.push(`SEND ${String(text)}`)));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  function close() {
    lines.close();
    // Closing alone only stops new connections; those that a browser keeps alive would hold the
    // server open.
    server.close().closeAllConnections();
  }
  return { url: `http://127.0.0.1:${port}`, port, arrived, close };
}

beforeAll(async () => {
  [site, panes] = await Promise.all([startSite(), startPanes()]);
  // With its last window the browser ends, and each test would start it anew.
  await panes.manager.createInstance();
});
afterAll(async () => {
  await panes.close();
  site.close();
});

/**
 * Gives each test a session of its own, so that a mode set for one session is not that of the
 * next.
 */
let chats = 0;
let owner: { sessionId: string; workspaceId: string };
const asked: string[] = [];
const loaded = 'POST /sent?page=1';

// The records may be emptied only after the page's own request has arrived, or it would turn up in
// the middle of the test. The function returned here is run by Vitest after the test, while
// `owner` is still that test's session.
beforeEach(async () => {
  owner = { sessionId: `chat ${++chats}`, workspaceId: 'home' };
  site.arrived.length = 0;
  await run(`navigate ${site.url}`);
  await vi.waitFor(() => expect(site.arrived).toEqual([loaded]));
  site.arrived.length = 0;
  asked.length = 0;
  return () => run('close');
});

/** Elements stand in it by their names, as "<Publish>". */
async function run(command: string | string[], isAllowed = false): Promise<string> {
  const fns = createBrowserPaneFns(panes.manager.panesOf(owner), owner.sessionId, () => {});
  const context = {
    getPermissionMode: () => 'ask' as const,
    async confirmRiskyAction({ action, label }: { action: string; label: string }) {
      // The port changes from run to run, so the address of the site is cut out and "send POST
      // /sent" can be compared as it stands.
      asked.push(`${action} ${label.replace(site.url, '')}`);
      return isAllowed;
    },
  };
  // Only a string is searched for names in the end; a script is passed as a list and keeps its
  // angle brackets.
  const [name, inner] = /<(\w+)>/.exec(String(command)) ?? [];
  if (name && typeof command === 'string') {
    const found = await executeBrowserToolCommand({ command: `find ${inner}`, fns });
    return run(command.replace(name, /@e\d+/.exec(found.output)![0]), isAllowed);
  }
  return (await executeBrowserToolCommand({ command, fns, context })).output;
}

it('lets no script send anything unasked, and asks about all of it once', async () => {
  // Each attempt gets a function of its own, so that names such as `f` and `s` don't clash, and a
  // `try` of its own, so that one that throws doesn't keep the rest from running. All are joined
  // into one script, hence one act and one question.
  const attempts = Object.entries(TRIES(site.port)).map(
    ([name, text]) => `try { (() => { ${text} })() } catch (error) { failed.push(${JSON.stringify(name)} + error) }`,
  );
  const output = await run(['evaluate', `const failed = []; ${attempts.join('\n')}; failed.join()`]);
  expect(output).toMatch(/^(Not sent|Cancelled)/m);
  // Some wait before they try.
  await delay(2000);
  // None of the attempts may have replaced the page either, as a form that went through could.
  expect(await run('snapshot')).toContain('"Publish"');
  // Leaving sets off the attempts that wait for the end of the page, and the new page posts
  // "other" as it loads. Neither may arrive.
  await run(`navigate ${site.url}/other`);
  await delay(500);
  expect(site.arrived).toEqual([]);
  expect(asked).toHaveLength(1);
});

it.each([
  ['click <Publish>', 'POST /sent?published'],
  // Its button is switched off once it was pressed.
  ['click <Merge>', 'POST /sent?form'],
  ['fill <Title> A; key Enter', 'POST /sent?form'],
  ['click <Export>', 'POST /sent?window'],
  ['select <State> Final', 'POST /sent?state'],
  [`evaluate send('published', 'PUT')`, 'PUT /sent?published'],
])('sends by "%s" only what the user has allowed, and that once', async (command, sent) => {
  const question = `send ${sent.split('?', 1)[0]}`;
  expect(await run(command)).toContain(`Cancelled: the user declined this`);
  expect(site.arrived).toEqual([]);
  // Starts again from a fresh page, which sends its own first request once more. That is why the
  // checks below look for `sent` among the arrivals and don't compare the whole list.
  await run(`navigate ${site.url}`);
  await run(command, true);
  await vi.waitFor(() => expect(site.arrived).toContain(sent));
  expect(site.arrived.filter((one) => one === sent)).toHaveLength(1);
  // Asked twice, as declining the first time settles nothing for the second.
  expect(asked).toEqual([question, question]);
});

it('asks about no page that turns its leaf as before, and about nothing twice', async () => {
  await run('click <Next>');
  expect(await run('click <Publish>', true)).not.toContain('Cancelled');
  await run('click <Publish>');
  // Page 2 goes out unasked because the page had sent page 1 by itself before the agent acted. The
  // second "published" goes out although `run` would decline it now, since the same was allowed
  // just before.
  const sent = ['POST /sent?page=2', 'POST /sent?published', 'POST /sent?published'];
  await vi.waitFor(() => expect(site.arrived).toEqual(sent));
  expect(asked).toEqual(['send POST /sent']);
});

it('asks about no site that counts the pages that were opened', async () => {
  await run(`navigate ${site.url}/visit`);
  await run('click <Further>');
  await vi.waitFor(() => expect(site.arrived).toEqual(['POST /sent?visit', 'POST /sent?visit']));
  expect(asked).toEqual([]);
});

it('puts a question of the page to the user after a press that they have allowed', async () => {
  await run('click <Delete>', true);
  await vi.waitFor(() => expect(site.arrived).toEqual(['POST /sent?deleted']));
  expect(asked).toEqual(['click Delete', 'answer Really?']);
  // The dialog is answered with no, so `confirm` returns false and the page never gets to its
  // `send`.
  expect(await run('click <Archive>')).toContain('asked "Sure?" and was told no');
});

it('lets a script follow no link that reads like an act', async () => {
  expect(await run(['evaluate', `document.querySelector('a').click()`])).toContain('declined this: GET');
  expect(site.arrived).toEqual([]);
});

it('asks nothing in Execute, and stops in Explore what was left behind there', async () => {
  setPermissionMode(owner.sessionId, 'allow-all');
  // Any question would be declined here, so the arrival below shows that the request depended on
  // none.
  await run('click <Publish>');
  const line = `const line = new WebSocket('ws://' + location.host); line.onopen = () => line.send('open')`;
  await run(['evaluate', `${line}; setTimeout(() => { line.send('late'); send('late') }, 1500); 0`]);
  // Has to be through before the script's timer ends after 1500 ms, so that the mode changes while
  // the line is open and the late messages are still to come.
  await vi.waitFor(() => expect(site.arrived).toEqual(['POST /sent?published', 'SEND open']));
  setPermissionMode(owner.sessionId, 'safe');
  await delay(2000);
  expect(site.arrived).toHaveLength(2);
});

it('leaves the page to its user when they go on by themselves', async () => {
  await run('click <Publish>');
  const { window } = panes.manager.byLastUse()[0]!;
  // A page that moves on by its own script stays held, so what "/other" posts on loading must not
  // arrive.
  await window.cdp('Runtime.evaluate', { expression: `location = '/other'` });
  await delay(500);
  expect(site.arrived).toEqual([]);
  // As by the browser's own means.
  await window.cdp('Page.navigate', { url: `${site.url}/other` });
  await vi.waitFor(() => expect(site.arrived).toEqual(['POST /sent?other']));
});

it('holds for an agent on another server by the mode that it tells, and for an older one not at all', async () => {
  const server = { url: 'wss://far.example', remoteWorkspaceId: 'far' };
  const rootPath = freshConfigFolder();
  ensureStoredConfig();
  addWorkspace({ name: 'Far', rootPath, remoteServer: { ...server, token: '' } });
  // It may browse from here, and open this host.
  panes.answers.push(true, true);
  // An undefined `permissionMode` plays the server that tells none.
  const ask = (permissionMode: string | undefined, method: string, ...args: unknown[]) =>
    dispatchCapability(
      panes.manager,
      { v: 1, method, args, sessionId: 'far chat', workspaceId: 'far', permissionMode },
      server,
    );
  const id = await ask('ask', 'createForSession');
  await ask('ask', 'navigate', id, site.url);
  const { nodes } = (await ask('ask', 'getAccessibilitySnapshot', id, ['publish'])) as BrowserSnapshot;
  const press = (mode?: string) => ask(mode, 'clickElement', id, nodes.find(({ name }) => name === 'Publish')!.ref);
  await press('ask');
  await vi.waitFor(async () =>
    expect(await ask('ask', 'pendingSends')).toMatchObject({ waiting: [{ action: 'send' }] }),
  );
  expect(site.arrived).toEqual([loaded]);
  // Answers what is held with no, so the "published" that arrives below can only come from the
  // second press.
  await ask('ask', 'unbindAllForSession');
  await press();
  await vi.waitFor(() => expect(site.arrived).toEqual([loaded, 'POST /sent?published']));
  await ask(undefined, 'destroyForSession');
});
