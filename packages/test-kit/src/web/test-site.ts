/*
 * Serves small pages on loopback for a browser to be driven through. What happens in a page is
 * reported by its script as a request to `/note?`, and the server adds the decoded text to
 * `notes`, where a test reads it. The page does not wait for that request, so a note may arrive
 * shortly after the act and a test has to wait for it.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * Sent ahead of a page's own markup, so that its handlers can call `note`. The encoding keeps
 * characters such as `&` or `#` in a typed value intact.
 */
const NOTE = `<script>const note = (text) => fetch('/note?' + encodeURIComponent(text))</script>`;

/** "127.0.0.1" and "localhost" count as two sites, so the frame lives in a process of its own. */
const shop = (port: number) => `<title>Shop</title><meta name="theme-color" content="#123456">
  <link rel="icon" href="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 9 9'/>">
  <input aria-label="Name" onchange="note('name ' + value)">
  <input aria-label="Entry code" type="password" oninput="note('password')">
  <select aria-label="Size" onchange="note('size ' + value)"><option>Small<option value="l">Large</select>
  <input type="file" aria-label="Receipt" onchange="note('file ' + files[0].name)">
  <button onclick="note('bought')">Buy</button>
  <button onclick="window.open('/popup', '', 'popup')">Help</button>
  <button onclick="note('asked ' + confirm('Sure?'))">Ask</button>
  <a href="/list.txt" download>List</a>
  <p id="host"></p><iframe src="http://localhost:${port}/frame"></iframe>
  <script>host.attachShadow({ mode: 'closed' }).innerHTML = '<button onclick="note(\\'shadow\\')">Inner</button>'</script>`;

/**
 * The key is compared with the whole URL, so a query makes a page unknown. The port is passed in
 * because frames need a full address on `localhost`. The endless loops of the hostile pages start
 * on a click, so those pages can load first. `/account` greets a browser that still has the cookie
 * from `/sign-in`.
 */
const PAGES: Record<string, (port: number) => string> = {
  '/': shop,
  '/frame': () => `<button onclick="note('frame')">Framed</button>`,
  '/popup': () => `<title>Help</title><button onclick="note('popup')">Thanks</button>`,
  '/links': () => Array.from({ length: 1000 }, (_, index) => `<a href="#${index}">Link ${index}</a>`).join(' '),
  '/hostile': (port) => `<link rel="icon" href="thumbnail://thumb/etc/passwd"><title>Hostile</title>
    <button onclick="for (;;) alert('Again')">Nag</button>
    <button onclick="setInterval(() => { for (;;); }, 10)">Spin</button>
    <p id="host"></p><iframe src="http://localhost:${port}/hostile-frame"></iframe>
    <script>const root = host.attachShadow({ mode: 'closed' });
      root.innerHTML = '<input type="password">';
      onload = () => root.firstChild.focus()</script>`,
  '/hostile-frame': () => `<a href="/list.txt" download>List</a><button onclick="for (;;);">Freeze</button>`,
  '/checkout': () => `<style>button { position: fixed; left: 0; top: 100px; width: 100px; height: 40px }</style>
    <form onsubmit="note('ordered'); return false">
      <input aria-label="Street"><input aria-label="Card number" id="card">
      <button><span style="display: block">Pay now</span></button>
    </form><a href="velto://settings" target="_blank">Settings</a>`,
  '/framed-link': (port) => `<iframe src="http://localhost:${port}/link"></iframe>`,
  '/link': () => '<a href="velto://flagged">Flagged</a>',
  '/booking': () => `<input type="date" aria-label="Arrival" onchange="note('arrival ' + value)">
    <input aria-label="Postcode" maxlength="4"><input type="number" aria-label="Price"><input type="range" aria-label="Nights" onchange="note('nights ' + value)">
    <select aria-label="Luggage" onchange="note('luggage ' + value)"><option>None<option value="s">10&nbsp;kg</select>
    <button onclick="pass.click()">Passport</button>
    <form><input type="file" id="pass" hidden onchange="note('passport ' + files[0].name)"></form>
    <input role="combobox" aria-label="City" oninput="cities.hidden = false">
    <ul role="listbox" id="cities" hidden onclick="note('city ' + event.target.textContent)">
      <li role="option">Graz</li><li role="option">Wien</li></ul>`,
  '/orders':
    () => `<script>const show = (id) => fetch('/note?shown=' + id, { method: 'POST', body: JSON.stringify({ id }) })</script>
    <button onclick="show(1)">First</button><button onclick="show(2)">Second</button>`,
  '/sign-in': () => `<script>document.cookie = 'user=ada; max-age=3600'</script>`,
  '/account': () => `<body><script>document.body.append(document.cookie ? 'Welcome back' : 'Who are you?')</script>`,
};

/** A web site on loopback; `notes` holds what was done in its pages. */
export async function startTestSite() {
  const notes: string[] = [];
  const server = createServer(({ url = '/' }, response) => {
    // The notes of `/orders` come by POST, and what counts is still the address: the first button
    // leaves `shown=1`. The body is not read.
    if (url.startsWith('/note?')) notes.push(decodeURIComponent(url.slice('/note?'.length)));
    // No answer is sent, so a page that opens this address goes on loading until the server
    // closes.
    if (url === '/never') return void notes.push('never');
    const page = PAGES[url];
    // An address without a page, such as `/list.txt`, gets plain text; this is what the download
    // links fetch.
    response.setHeader('Content-Type', page ? 'text/html' : 'text/plain');
    // `port` is assigned below, once the server listens, and is read here when a request comes in.
    response.end(page ? `<!doctype html>${NOTE}${page(port)}` : 'Milk');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Cutting the connections also ends requests to `/never`, which would otherwise hold the server
  // open.
  return { url: `http://127.0.0.1:${port}`, notes, close: () => server.close().closeAllConnections() };
}

/**
 * Taken from the function's result, so the type follows when a member is added there.
 */
export type TestSite = Awaited<ReturnType<typeof startTestSite>>;
