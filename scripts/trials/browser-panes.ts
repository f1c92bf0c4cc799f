// Needs a display with a window manager, and xdotool: xvfb-run sh -c 'openbox & npm run trial -- browser-panes'
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Workspace } from '@velto/shared/config/types';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { startTestSite, type TestSite } from '@velto/test-kit/web/test-site';
import { browse, readBrowserGuide, tourOf, writeReceipt } from '../../apps/desktop/e2e/support/browsing.ts';
import { Desktop } from '../../apps/desktop/e2e/support/desktop.ts';
import { answerPermission, composer, draftOf, said, send, turnEnded } from '../../apps/desktop/e2e/support/window.ts';

/**
 * Ten different letters in a row let a lost or swapped character show. At 60 ms a key the 200
 * characters take about 12 seconds, during which the agent clicks.
 */
const TEXT = 'Abcdefghij'.repeat(20);
const CLICKS = 12;
/**
 * Sends key events through the display to whichever window has the focus, whereas Playwright's go
 * to a given page. A browser window that takes the focus therefore costs characters.
 */
const xdotool = (...words: string[]) => promisify(execFile)('xdotool', words);

/**
 * The steps share one desktop and run in this order. Disposal goes in reverse, so the desktop ends
 * before the site it browses.
 */
export default async function run(): Promise<void> {
  const { DISPLAY, XAUTHORITY = '' } = process.env;
  assert(DISPLAY, 'This trial needs a display with a window manager');
  await using owned = new AsyncDisposableStack();
  const site = owned.adopt(await startTestSite(), ({ close }) => close());
  const desktop = owned.adopt(new Desktop({ env: { DISPLAY, XAUTHORITY } }), (started) => started.dispose());
  await desktop.start();
  for (const step of [typeBesideAgent, signInAndRestart, browseFromSecondServer]) {
    console.log(`  ${await step(desktop, site)}`);
  }
}

async function typeBesideAgent(desktop: Desktop, site: TestSite): Promise<string> {
  const { page } = desktop;
  // Queues the model's answers before the message is sent, then types while the agent works
  // through them. The given commands come before the clicks, and the end text closes the turn.
  const whileTyping = async (commands: string[], end: string) => {
    const clicks = Array.from({ length: CLICKS }, () => ['click <Inner>', 'click <Framed>']).flat();
    desktop.answer(...[...commands, 'snapshot', ...clicks, 'screenshot'].map(browse), { text: end });
    await send(page, 'Click around');
    await composer(page).click();
    await xdotool('type', '--delay', '60', TEXT);
    await said(page, end).waitFor({ timeout: 120_000 });
    await turnEnded(page);
    assert.equal(await draftOf(page), TEXT);
    // Twelve rounds on two targets must leave 24 notes at the site. Taking them out lets the
    // second call count from zero and keeps them out of the last step's comparison.
    assert.equal(site.notes.splice(0).length, 2 * CLICKS);
  };
  desktop.answer(readBrowserGuide(desktop.home));
  await desktop.chat('Read the guide', 'I have read it.');
  await whileTyping([`navigate ${site.url}`], 'Done out of sight.');
  desktop.answer(browse('open --foreground'));
  await desktop.chat('Show it', 'Here it is.');
  // Brings the application's window to the front after the browser was opened in the foreground,
  // so this second round clicks in a covered window, where the first had a hidden one.
  await page.bringToFront();
  await whileTyping([], 'Done under cover.');
  return `${TEXT.length} of ${TEXT.length} characters reach the composer, beside a hidden and a covered window`;
}

async function signInAndRestart(desktop: Desktop, site: TestSite): Promise<string> {
  // The code is evaluated as text in the page, so arguments have to be written into it as
  // literals. Reading desktop.page on each call finds the page that is current after the restart.
  const call = <T>(code: string) => desktop.page.evaluate<T>(`desktopAPI.${code}`);
  const id = await call<string>('getWindowWorkspace()');
  const add = async (name: string, path: string) => {
    const source = {
      name,
      provider: name,
      type: 'browser',
      browser: { startUrl: site.url + path, signedInMarker: 'Welcome back' },
    };
    return (await call<{ slug: string }>(`createSource('${id}', ${JSON.stringify(source)})`)).slug;
  };
  const isSignedIn = async (slug: string) =>
    (await call<{ signedIn: boolean }>(`browserConnectorSignIn('${id}', '${slug}')`)).signedIn;
  const account = await add('account', '/account');
  assert.equal(await isSignedIn(account), false);
  // Signing in through a second source must count for the first as well: account is false before,
  // and must be true after the restart, though only door was opened in between.
  await isSignedIn(await add('door', '/sign-in'));
  await desktop.restart();
  await composer(desktop.page).waitFor();
  assert.equal(await isSignedIn(account), true);
  return 'a sign-in outlasts a restart';
}

async function browseFromSecondServer(desktop: Desktop, site: TestSite): Promise<string> {
  await using owned = new AsyncDisposableStack();
  const there = owned.adopt(makeTestHome(), (home) => home.dispose());
  // The second server gets the desktop's fake model, so desktop.answer also steers the agent there
  // and desktop.model records its requests.
  await seedConnection(there, desktop.model.url);
  const server = owned.adopt(await startTestServer(there), (started) => started.stop());
  const client = owned.adopt(await server.connect(), (connected) => connected.destroy());
  const [far] = (await client.invoke('workspaces:get')) as Workspace[];
  const creation = [
    join(desktop.home.path, 'far'),
    'Far',
    { url: server.url, token: server.token, remoteWorkspaceId: far!.id },
  ];
  const { page } = desktop;
  const { id } = await page.evaluate<Workspace>(`desktopAPI.createWorkspace(...${JSON.stringify(creation)})`);
  await page.goto(new URL(`?workspaceId=${id}`, page.url()).href);

  // The agent works on the second server, so the guide and the receipt belong to that server's
  // home, not to the desktop's.
  desktop.answer(readBrowserGuide(there), ...tourOf(site.url), browse(`upload <Receipt> ${writeReceipt(there)}`));
  desktop.answer(browse('click <Help>'), { text: 'The help is open.' });
  page.setDefaultTimeout(120_000);
  await send(page, 'Go shopping');
  await answerPermission(page, 'Allow');
  await said(page, 'The help is open.').waitFor();
  await page.getByRole('button', { name: 'Help actions' }).waitFor();
  await turnEnded(page);
  desktop.answer(browse('snapshot'), browse('click <Thanks>'));
  await desktop.chat('Say thanks', 'I did.');
  // Compared as sets, so order and repetition do not count, but a missing or unexpected note does.
  assert.deepEqual(new Set(site.notes), new Set(['name Ada', 'size l', 'frame', 'shadow', 'popup']));
  const told = JSON.stringify(desktop.model.requests.slice(-3));
  for (const text of ['[completed] list.txt', 'Screenshot captured', 'Files cannot be uploaded'])
    assert(told.includes(text), text);
  return 'an agent on a second server does all but the upload';
}
