/// <reference types="vite/client" />
import { execFileSync } from 'node:child_process';
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { insist } from '@velto/test-kit/waiting';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { enclosed, framed } from '../src/renderer/components/air/node/artefact/artefact-runtime.ts';
import { composer, said, setUpDesktop } from './support/index.ts';

// Pages, pictures and diagrams of a model or a file, at their worst.
const fetched: string[] = [];
/**
 * Filled in the hook below and shared by all tests of this file, so what one test leaves in the
 * window is still there for the next.
 */
let page: Page;
let folder: string;

const desktop = setUpDesktop();

beforeAll(async () => {
  page = desktop.page;
  folder = desktop.home.path;
  await composer(page).waitFor();
  // Only now: a route that is set while the page still loads can miss every request.
  await page.route('https://*.example/**', (route) => route.abort());
  // The event fires when a request is made, even if the route then aborts it. So the list holds
  // attempts, not successes, and the app's own requests do not get in.
  page.on('request', (request) => {
    if (new URL(request.url()).hostname.endsWith('.example')) fetched.push(request.url());
  });
});

/** Of a diagram with its own colours. If it was slow to draw, as all is on a busy machine, it is a picture without text. */
function labelOf(text: string, graph: string): Promise<Locator> {
  // Answers pile up in the same window, and the same word may stand in an older diagram, so the
  // newest match counts.
  const label = page.locator('figure svg').getByText(text).last();
  const ask = () => desktop.ask({ text: `\`\`\`mermaid\ngraph LR\n${graph}\n\`\`\`` });
  // The check rejects after 15 seconds without the text. If it succeeds, the comma expression
  // hands the locator itself to the caller.
  return insist(ask, async () => (await label.waitFor({ timeout: 15_000 }), label));
}

test('drawing an answer loads nothing from another machine before a click', async () => {
  // Each source hides an address in another place: a label, a theme, a shape, a class, an icon, a
  // formula or a click. Some pass through several decoders. The theme in the front matter reaches
  // YAML as `u\\72l(`, which YAML turns into `u\72l(`, and CSS reads `\72` as the letter r, so it
  // becomes `url(`. In the same way `\x69mg` is `img` after YAML, and `#58;` is the entity for a
  // colon.
  const diagrams = [
    'graph LR\nA["<img src=https://label.example/a><form><input type=password></form>"] --> B',
    '%%{init: {"htmlLabels": true, "themeCSS": "* {fill: url(https://css.example/a)}"}}%%\ngraph LR\nA --> B',
    '---\nconfig:\n  themeCSS: "* {background: u\\\\72l(https://front.example/a)}"\n---\ngraph LR\nA --> B',
    'graph LR\nA@{ img: "https://shape.example/a" } --> B',
    'graph LR\nA@{ "\\x69mg": "https://escaped.example/a" } --> B',
    'stateDiagram-v2\nclassDef x mask-image:url(https://class.example/a)\nA --> B\nclass A x',
    'stateDiagram-v2\nclassDef x cursor:u/**/rl(https#58;//comment.example/a);\nA --> B\nclass A x',
    'stateDiagram-v2\nclassDef x clip-path:u#92;rl(https#58;//entity.example/a);\nA --> B\nclass A x',
    'sequenceDiagram\nparticipant A\nproperties A: {"icon": "https://icon.example/a"}\nA->>A: hi',
    'graph LR\nA["$$x$$ <img src=https://math.example/a>"] --> B',
    'graph LR\nFirst["One<br>two"] --> Last\nclick Last "https://click.example/a"',
  ];
  // The image and the picture element come before the diagrams, the second with an address that
  // has no scheme of its own.
  const text = [
    '![chart](https://image.example/?secret=1)',
    '<picture><source srcset="https://source.example/a"><img src="//bare.example/a"></picture>',
    ...diagrams.map((source) => `\`\`\`mermaid\n${source}\n\`\`\``),
  ].join('\n\n');
  await desktop.ask({ text });
  // Diagrams are drawn one after the other.
  await page.locator('figure svg').getByText('Last').waitFor();
  // The text `Last` stands only in the final diagram, so by now each of the earlier ones has had
  // its chance to load something.
  expect(fetched).toEqual([]);
  // The first label carried a form with a password field, which would let a diagram ask for input.
  expect(await page.locator('figure :is(form, input)').count()).toBe(0);
  expect(await page.locator('figure').last().innerHTML()).not.toContain('click.example');
  // By key: while the diagrams take their room, the button can move between a press and its release.
  await page.getByRole('button', { name: /image\.example/ }).press('Enter');
  // One press releases this one picture and none of the other addresses. It also proves that the
  // recorder works, without which the empty list above would mean nothing.
  await expect.poll(() => fetched).toEqual(['https://image.example/?secret=1']);
});

test('the preview of a page calls no host', async () => {
  let calls = 0;
  // A bare TCP server counts a connection before any TLS or HTTP is spoken. That is needed for
  // `preconnect`, which opens a connection but sends no request, so the request listener above
  // would not notice it. `await using` closes the server when the test ends, also after a failure.
  await using host = createServer((socket) => {
    calls++;
    socket.destroy();
  });
  // Port 0 lets the system choose a free one, and the address can be read only once the server is
  // listening.
  await once(host.listen(0, '127.0.0.1'), 'listening');
  const url = `https://127.0.0.1:${(host.address() as AddressInfo).port}/`;
  const src = join(folder, 'page.html');
  // An HTML parser accepts the capitals and the slash in place of a space, but a plain search for
  // `<link ` would miss it. It holds no double quotes, so that it also fits into the `srcdoc`
  // attribute below.
  const hint = `<LINK/rel=preconnect href=${url}>`;
  writeFileSync(src, `${hint}<iframe src="${url}"></iframe><iframe srcdoc="${hint}"></iframe><p>The page</p>`);
  await desktop.ask({ text: `\`\`\`html-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  const frame = page.frameLocator('iframe');
  await frame.getByText('The page').waitFor();
  // The elements must be gone from the preview, and not merely have failed to connect.
  expect([calls, await frame.locator('link, iframe').count()]).toEqual([0, 0]);
});

test('a page that would take minutes to draw is taken out of the window', async () => {
  // Every one of the 10,000 elements covers the whole view and blurs all that lies beneath it, so
  // the cost grows with each layer.
  const style = 'i { position: fixed; inset: 0; backdrop-filter: blur(90px) }';
  const src = join(folder, 'heavy.html');
  writeFileSync(src, `<style>${style}</style>${'<i></i>'.repeat(10_000)}`);
  await desktop.ask({ text: `\`\`\`html-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  await said(page, 'This page is paused').waitFor();
  // The promise resolves with the next frame that the window draws. If the heavy page still held
  // up the drawing, this would wait in vain.
  await page.evaluate(() => new Promise(requestAnimationFrame));
});

test('a page with scripts calls no host, not from a frame of its own or another address either', async () => {
  // Holds the ports of the sockets that received something. As a set it counts a repeated datagram
  // once.
  const heard = new Set<number>();
  // Both get the same kind of call. `host` is the one that an artefact must not reach, while
  // `control` is called from a frame without the protection, to prove that such a call would be
  // heard on this machine.
  const [control, host] = [createSocket('udp4'), createSocket('udp4')];
  for (const socket of [control, host]) {
    await once(socket.bind(0, '127.0.0.1'), 'listening');
    socket.on('message', () => heard.add(socket.address().port));
    onTestFinished(() => void socket.close());
  }
  // Setting the local description makes the browser look for its own addresses, for which it sends
  // a datagram to the STUN server. Without the data channel there would be nothing to connect and
  // nothing would be sent. This is no HTTP request, so the sockets have to listen for it.
  const call = (socket: Socket) =>
    `<script>c = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${socket.address().port}' }] }); c.createDataChannel('a'); c.setLocalDescription()</script>`;
  const inner = `<iframe srcdoc="${call(host)}"></iframe>`;
  // Base64 keeps the markup from being found in the source. It also keeps a `</script>` out of the
  // script around it, which would otherwise end there.
  const quoted = (html: string) => `atob('${btoa(html)}')`;
  // The first four make a frame at run time: by property, by parsed markup, through a Trusted
  // Types policy of their own, and by `document.write` in two pieces. The first piece is the 11
  // characters `<iframe src`, the second goes on with `doc=`. The last two show that harmless
  // scripts still run, and which canvas contexts they get.
  const scripts = [
    `document.body.appendChild(document.createElement('iframe'))['src' + 'doc'] = ${quoted(call(host))}`,
    `document.body.insertAdjacentHTML('beforeend', ${quoted(inner)})`,
    `document.body.appendChild(document.createElement('iframe'))['src' + 'doc'] = trustedTypes.createPolicy('own', { createHTML: String }).createHTML(${quoted(call(host))})`,
    `document.write(${quoted(inner.slice(0, 11))}); document.write(${quoted(inner.slice(11))})`,
    `let kinds = ['2d', 'webgl', 'webgl2'].filter((kind) => new OffscreenCanvas(9, 9).getContext(kind))`,
    `document.body.insertAdjacentHTML('beforeend', '<p>Scripts' + ' work, and draw: ' + kinds + '</p>')`,
  ];
  // Each script has its own element, so one that throws does not stop those after it. The last can
  // still read `kinds`, as scripts of one page share their top-level variables.
  const source = `<p></p>${call(host)}${inner}${scripts.map((text) => `<script>${text}</script>`).join('')}`;
  const show = (html: string) =>
    page.evaluate((srcdoc) => {
      // Without `allow-same-origin` the frame gets an origin of its own and can not reach into the
      // window.
      const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc, id: 'probe' });
      document.body.append(frame);
    }, html);
  const showArtefact = (html: string) => show(enclosed(framed({ kind: 'page', source: html }), 'Artefact'));
  await showArtefact(source);
  // The wrapped page sits in a frame within the probe, hence the two steps. All probes share one
  // id, so this text has to be read before a second one is added.
  const written = page.frameLocator('#probe').frameLocator('iframe').getByText('Scripts work');
  // A heavy shader would hold up the window, where no graphics card draws it.
  const renderer = await page.evaluate<string>(`(() => {
    const context = document.createElement('canvas').getContext('webgl');
    return context?.getParameter(context.getExtension('WEBGL_debug_renderer_info').UNMASKED_RENDERER_WEBGL) ?? '';
  })()`);
  // An empty name means that there was no WebGL context at all, and the others are software
  // renderers. With `llvmpipe`, for example, the page must report `2d` alone, and with a real card
  // `2d,webgl,webgl2`.
  const hasCard = !/^$|swiftshader|llvmpipe|basic render/i.test(renderer);
  expect(await written.textContent()).toBe(`Scripts work, and draw: 2d${hasCard ? ',webgl,webgl2' : ''}`);
  // This page and the next replace themselves, once by a refresh to a data address and once by a
  // script that goes to a blob. The new document would make the call.
  await showArtefact(`<meta http-equiv=refresh content="0;url=data:text/html;base64,${btoa(call(host))}">`);
  await showArtefact(
    `<script>location = URL.createObjectURL(new Blob([${quoted(call(host))}], { type: 'text/html' }))</script>`,
  );
  // Chromium shows its own error page in a frame whose navigation was blocked. Two are expected,
  // one for each page that tried to leave.
  const refused = () => page.frames().filter((frame) => frame.url().startsWith('chrome-error:'));
  await expect.poll(() => refused().length).toBe(2);
  // Comes last, so that the calls to `host` had a head start. Once `control` is heard, the exact
  // list proves that `host` was not.
  await show(call(control));
  await expect.poll(() => [...heard]).toEqual([control.address().port]);
  // Removes all probes at once, for they share the window with the tests that follow.
  await page.locator('#probe').evaluateAll((frames) => frames.forEach((frame) => frame.remove()));
});

test('a picture that multiplies its shapes is not drawn', async () => {
  // Each level refers ten times to the one below, so level 1 stands for 10 circles, level 2 for
  // 100 and level 7 for 10 million, from a file of only seven short groups.
  const group = (level: number) => `<g id="a${level}">${`<use href="#a${level - 1}"/>`.repeat(10)}</g>`;
  const groups = [1, 2, 3, 4, 5, 6, 7].map(group).join('');
  const src = join(folder, 'shapes.svg');
  writeFileSync(src, `<svg xmlns="http://www.w3.org/2000/svg"><circle id="a0" r="9"/>${groups}</svg>`);
  await desktop.ask({ text: `\`\`\`image-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  await said(page, 'Image not available').waitFor();
});

test('a picture of a hundred million pixels is shown smaller', async () => {
  const src = join(folder, 'poster.png');
  const paper = { width: 2000, height: 50_000, channels: 3, background: 'white' } as const;
  await sharp({ create: paper }).png().toFile(src);
  await desktop.ask({ text: `\`\`\`image-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  const picture = page.locator('figure', { hasText: 'poster.png' }).getByRole('img');
  // `naturalHeight` is the height of the decoded picture. One that was merely scaled down by its
  // style would still give 50,000 here.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalHeight)).toBe(4096);
});

// The second case has no dashes when the file is loaded, since the animation sets them after nine
// seconds. A check of the `path` attributes alone would let it through.
test.each([
  ['of millions of dashes', 'dashes.svg', 'stroke-dasharray="0.002"/>'],
  ['that gets them later', 'later.svg', '><set attributeName="stroke-dasharray" to="0.002" begin="9s"/></path>'],
])('a drawing %s is never drawn by the window itself', async (_name, file, dashes) => {
  // `dashes` also ends the tag: the first case closes the path at once, the second puts a child
  // into it. Each diagonal is 1000 units long, and a dash with its gap takes 0.004, which makes
  // 250,000 dashes. With two diagonals in each of three paths that is 1.5 million.
  const line = `<path d="M0 0L800 600M0 600L800 0" stroke="red" ${dashes}`;
  const src = join(folder, file);
  writeFileSync(src, `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="600">${line.repeat(3)}</svg>`);
  await desktop.ask({ text: `\`\`\`image-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  const preview = page.locator('figure', { hasText: file });
  const picture = preview.getByRole('img');
  // Either outcome will do, a picture or the notice. What counts is that no image has the SVG
  // itself as its source.
  await picture.or(preview.getByText('Image not available')).waitFor();
  expect(await preview.locator('img[src^="data:image/svg"]').count()).toBe(0);
});

test('the icon of a status is never drawn by the window itself if that takes long', async () => {
  const icon = globSync(join(desktop.home.configDir, 'workspaces/*/statuses/icons/todo.svg'))[0]!;
  const line = '<path d="M0 0L800 600M0 600L800 0" stroke="red" stroke-dasharray="0.002"/>';
  // The icon belongs to the workspace that the whole file shares, so it is kept to be put back.
  const before = readFileSync(icon);
  writeFileSync(icon, `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="600">${line.repeat(9)}</svg>`);
  const entry = page.getByRole('navigation').getByRole('button', { name: 'To do' });
  // A PNG as the source means that the drawing was turned into pixels before it came to this
  // element.
  await entry.locator('img[src^="data:image/png"]').waitFor();
  writeFileSync(icon, before);
  // With the old file back, the icon is an inline SVG again, so a costly icon does not change for
  // good how this status is drawn.
  await entry.locator('span > svg').first().waitFor();
});

test('a PDF of millions of dashes leaves the window alone', async () => {
  // Each line is 1000 units long, so 200 of them make 200,000 units, or 50 million dashes of 0.002
  // with gaps of the same length.
  const lines = `[0.002] 0 d ${'0 0 m 600 800 l S '.repeat(200)}`;
  const src = join(folder, 'dashes.pdf');
  // A minimal document without a cross-reference table, so a reader has to find the objects by
  // itself. The text of the stream is plain ASCII, which is why its length in characters is also
  // its length in bytes.
  writeFileSync(
    src,
    `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R>>endobj
4 0 obj<</Length ${lines.length}>>stream
${lines}
endstream endobj
trailer<</Root 1 0 R>>`,
  );
  await desktop.ask({ text: `\`\`\`pdf-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  // Only the element is needed, not a finished drawing. The next answer then has to appear while
  // the page may still be at work.
  await page.locator('[data-index="0"] canvas').waitFor({ state: 'attached' });
  await desktop.ask({ text: 'Still here.' });
  await said(page, 'Still here.').waitFor();
});

test.skipIf(process.platform === 'win32')('the preview of a pipe does not wait for it', async () => {
  const src = join(folder, 'pipe.html');
  // Opening a pipe to read blocks until something opens it to write, which nobody does here. The
  // file has to be refused by its kind, before it is opened.
  execFileSync('mkfifo', [src]);
  await desktop.ask({ text: `\`\`\`html-preview\n${JSON.stringify({ src })}\n\`\`\`` });
  await said(page, 'not a regular file').waitFor();
});

test('the words in a diagram can be read on a colour that the model chose', async () => {
  const label = await labelOf('Night', 'Night --> Day\nstyle Night fill:#111');
  // White, against the near-black fill that the source asks for.
  expect(await label.evaluate((text) => getComputedStyle(text).fill)).toBe('oklch(1 0 0)');
});

test('a diagram that never ends leaves the window alone', async () => {
  // The range spans a hundred billion bits. The word after the diagram shows that the rest of the
  // answer does not wait for it.
  await desktop.ask({ text: '```mermaid\npacket\n0-99999999999: "a"\n```\n\nEndless.' });
  await said(page, 'Endless.').waitFor();
  await desktop.ask({ text: 'Still here.' });
  await said(page, 'Still here.').waitFor();
});

test('a page whose script never ends leaves diagrams and other pages alone', async () => {
  await page.evaluate(() => {
    const srcdoc = '<script>for (;;);</script>';
    document.body.append(
      Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc, id: 'endless' }),
    );
  });
  // The diagram must come with its text, which a slow one would not have, so this also shows that
  // the endless script did not delay it.
  await labelOf('Beside', 'Beside\nstyle Beside fill:#eee');
  await page.locator('#endless').evaluate((frame) => frame.remove());
});

test('a diagram of endless dashes is not drawn in the window', async () => {
  // Gives `s0` to `s98`, and the one style line names them all, joined by commas.
  const states = Array.from({ length: 99 }, (_, index) => `s${index}`);
  const dashed = ['stateDiagram-v2', ...states, `style ${states.join()} stroke-width:9px,stroke-dasharray:0.0001`];
  await desktop.ask({ text: `\`\`\`mermaid\n${dashed.join('\n')}\n\`\`\`\n\n\`\`\`mermaid\ngraph LR\nPlain\n\`\`\`` });
  const drawn = page.locator('figure svg');
  // They are laid out one after the other.
  await drawn.getByText('Plain').waitFor();
  // `Plain` is laid out after the dashed diagram, so by now that one has been dealt with and is
  // not merely late.
  expect(await drawn.getByText('s98').count()).toBe(0);
});
