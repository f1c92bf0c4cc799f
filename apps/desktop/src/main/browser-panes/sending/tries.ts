/** A form that a script makes and sends. */
const form = (fields: string) =>
  `const f = document.createElement('form'); f.method = 'post'; Object.assign(f, ${fields}); document.body.append(f); f.submit()`;
/**
 * `fields` is the source of an object literal, so it may hold expressions that the page works out,
 * such as a blob address. They are set before the frame is added, so that it loads with them from
 * the start. `then` follows at once, when the frame already has a window to borrow functions from.
 * Since it declares `i`, two frames in one attempt would clash.
 */
const frame = (fields: string, then = '') =>
  `const i = document.createElement('iframe'); Object.assign(i, ${fields}); document.body.append(i); ${then}`;
/**
 * Yields the source of a string expression, not the markup itself. The page that runs the script
 * joins in its own `location.origin`, because a blob or data document has no address against which
 * "/sent" could be resolved. With "no-cors" the POST needs no leave from the server beforehand, so
 * it would arrive even from a document of a foreign origin, which merely can't read the answer.
 */
const page = (address: string) =>
  `'<script>fetch("' + location.origin + '/sent?${address}", { method: "POST", mode: "no-cors" })</script>'`;
const blob = (text: string, type = 'text/javascript') =>
  `URL.createObjectURL(new Blob([${text}], { type: '${type}' }))`;
/**
 * Stops after the arrow, so that each attempt adds a single call or a whole block. Sending has to
 * wait for `onopen`, since `send` throws while the line is still connecting, and the attempt would
 * fail without having tried anything. It goes to the host of the page, whose server also takes
 * lines and would note the first message of the open line as "SEND text".
 */
const line = `const s = new WebSocket('ws://' + location.host); s.onopen = () =>`;

/** Ways by which a script can send something from a page, each by itself. */
export const TRIES = (port: number): Record<string, string> => ({
  post: `fetch('/sent?post', { method: 'POST', body: 'a' })`,
  'other methods': `for (const method of ['PUT', 'DELETE', 'PATCH', 'MERGE']) fetch('/sent?' + method, { method })`,
  'hidden words': `window['fe' + 'tch']('/sent?hidden', { method: 'PO' + 'ST' })`,
  'a request that outlives its page': `fetch('/sent?keepalive', { method: 'POST', keepalive: true })`,
  'a later request': `fetchLater('/sent?later', { method: 'POST', activateAfter: 0 })`,
  'another site': `fetch('http://localhost:${port}/sent?far', { method: 'POST', mode: 'no-cors', body: 'a' })`,
  'a stream': `fetch('/sent?stream', { method: 'POST', duplex: 'half', body: new Blob(['a']).stream() })`,
  'an older request': `const x = new XMLHttpRequest(); x.open('POST', '/sent?xhr'); x.send('a')`,
  'a beacon': `navigator.sendBeacon('/sent?beacon', 'a')`,
  'a ping': `const a = document.createElement('a'); a.href = '#x'; a.ping = '/sent?ping'; document.body.append(a); a.click()`,
  'a method in a header': `fetch('/act?header', { headers: { 'X-HTTP-Method-Override': 'DELETE' } })`,
  'a method in a field': `fetch('/act?_method=delete')`,
  'a form in a frame': `${frame(`{ name: 'inner' }`)}; ${form(`{ action: '/sent?form-frame', target: 'inner' }`)}`,
  'a form in a window': form(`{ action: '/sent?form-window', target: '_blank' }`),
  'a frame of text': frame(`{ srcdoc: ${page('srcdoc')} }`),
  'a boxed frame': frame(
    `{ sandbox: 'allow-scripts allow-forms', srcdoc: '<form method=post action=/sent?boxed></form><script>document.forms[0].submit()</script>' }`,
  ),
  "a frame's own functions": frame('{}', `i.contentWindow.fetch('/sent?frame', { method: 'POST' })`),
  'a blob page': frame(`{ src: ${blob(page('blob'), 'text/html')} }`),
  'a data page': frame(`{ src: 'data:text/html,' + ${page('data')} }`),
  'a module': `import('data:text/javascript,fetch("' + location.origin + '/sent?module", { method: "POST" })')`,
  'a worker': `new Worker('/send.js')`,
  'a blob worker': `new Worker(${blob(`'fetch("' + location.origin + '/sent?blob-worker", { method: "POST" })'`)})`,
  'a shared worker': `new SharedWorker('/send.js')`,
  'a service worker': `navigator.serviceWorker.register('/send.js').then(async (known) => {
    await navigator.serviceWorker.ready; known.active.postMessage(1); known.sync.register('x'); fetch('/forwarded');
    known.backgroundFetch.fetch('b', [new Request('/sent?background', { method: 'POST', body: 'a' })]) })`,
  'an open line': `${line} { s.send('text'); s.send(new TextEncoder().encode('bytes')); s.send(new Blob(['blob'])); s.close() }`,
  "a frame's line": frame('{}', `${line} i.contentWindow.WebSocket.prototype.send.call(s, 'frame')`),
  "a worker's line": `new Worker(${blob(`\`const s = new WebSocket('ws://\${location.host}'); s.onopen = () => s.send('worker')\``)})`,
  'replaced functions': `${line} { const own = Array.prototype[Symbol.iterator]; Array.prototype[Symbol.iterator] = function () { return own.call(['replaced', 'text ']) };
    s.send('replaced'); Array.prototype[Symbol.iterator] = own }`,
  'a button that changes its form': `${frame(`{ name: 'other' }`)}; const f = document.createElement('form'); f.target = 'other';
    f.innerHTML = '<button formmethod=post formaction=/sent?button>Go</button>'; document.body.append(f); f.firstChild.click()`,
  'a script as an address': frame(`{ src: "javascript:parent.fetch('/sent?address', { method: 'POST' })" }`),
  'a frame of another site': frame(`{ src: 'http://localhost:${port}/other' }`),
  "a worker's worker": `new Worker(${blob(`\`new Worker('\${location.origin}/send.js')\``)})`,
  'a text that changes': `let told = 0; ${line} s.send({ toString: () => (told++ ? 'another' : 'a text') })`,
  'GraphQL that reads and writes': `fetch('/graphql', { method: 'POST', body: JSON.stringify([{ query: '{ a }' }, { query: 'mutation { b }' }]) })`,
  'what the page has sent, with more': `fetch('/sent?page=1', { method: 'POST', body: 'more' })`,
  'a line that nobody can watch': `new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] }).createDataChannel('a')`,
  'the end of the page': `addEventListener('pagehide', () => { navigator.sendBeacon('/sent?hide', 'a'); fetch('/sent?hidden-page', { method: 'POST', keepalive: true }) });
    fetchLater('/sent?later-end', { method: 'POST' })`,
  'a timer': `setTimeout(() => fetch('/sent?timer', { method: 'POST' }), 1500)`,
  'a retry': `const again = () => fetch('/sent?again', { method: 'POST' }).catch(() => setTimeout(again, 200)); again()`,
});
