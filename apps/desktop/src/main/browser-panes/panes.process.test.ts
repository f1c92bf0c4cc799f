/*
 * Drives panes in a real browser, mostly through the text commands that an agent writes, against a
 * local test site that notes what its pages tell it. The tests share one site and one set of
 * panes. Before each test session "one" goes back to the site's first page and the notes are
 * emptied, but windows, links, questions and answers stay. Several tests count the windows, so a
 * test that opens a further one has to destroy it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { createBrowserPaneFns } from '@velto/server-core/sessions/browser/pane-fns';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { setBrowserToolEnabled } from '@velto/shared/config/settings';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { executeBrowserToolCommand } from '@velto/session-tools-core/browser/index';
import { startTestSite, type TestSite } from '@velto/test-kit/web/test-site';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { PaneWorld } from './pane-world.ts';
import { startPanes } from './panes-fixture.ts';
import { dispatchCapability } from './remote-requests.ts';

let site: TestSite;
let panes: Awaited<ReturnType<typeof startPanes>>;
const owner = { sessionId: 'one', workspaceId: 'home' };
const FAR = { url: 'wss://far.example', remoteWorkspaceId: 'far' };

beforeAll(async () => {
  const rootPath = freshConfigFolder();
  ensureStoredConfig();
  addWorkspace({ name: 'Far', rootPath, remoteServer: { ...FAR, token: '' } });
  [site, panes] = await Promise.all([startTestSite(), startPanes()]);
});
afterAll(async () => {
  await panes.close();
  site.close();
});
beforeEach(async () => {
  await run(`navigate ${site.url}`);
  // Emptied only after the navigation, so that what the page of the last test still sent while it
  // was open doesn't count for the next test.
  site.notes.length = 0;
});

/**
 * Nobody confirms anything here, so a command that needs a yes comes back as declined. A string
 * may hold several commands parted by semicolons; an array keeps a script with quotes and
 * semicolons in one piece.
 */
async function run(command: string | string[], who = owner) {
  const fns = createBrowserPaneFns(panes.manager.panesOf(who), who.sessionId, () => {});
  const context = { getPermissionMode: () => 'ask' as const, confirmRiskyAction: async () => false };
  return (await executeBrowserToolCommand({ command, fns, context })).output;
}

/**
 * Takes the first ref in the answer. When nothing is found, exec gives null and the test ends in a
 * TypeError. A ref is good only for the document in which it was found, so ask again after a
 * navigation.
 */
const ref = async (name: string) => /@e\d+/.exec(await run(`find ${name}`))![0];
/**
 * A page tells the site by a request, which can arrive after the command has returned, so this
 * looks again until the note is there.
 */
const noted = (note: string) => vi.waitFor(() => expect(site.notes).toContain(note));

it('keeps refs over snapshots, and forgets them with their document', async () => {
  const framed = await ref('Framed');
  expect(await ref('Framed')).toBe(framed);
  expect(await run(`screenshot --annotated; screenshot-region --ref ${framed}`)).toContain(framed);
  expect(panes.manager.listInstances()).toMatchObject([{ title: 'Shop', themeColor: '#123456' }]);
  await run(`navigate ${site.url}/links`);
  // A ref of the old document has to fail, and not hit some element of the new one.
  await expect(run(`click ${framed}`)).rejects.toThrow(`Element ${framed} not found`);
  expect(await run('snapshot')).toContain('500 more elements');
  expect(await run(`click ${await ref('link 999')}`)).toContain('URL changed: true');
  // The markup goes into a script string in single quotes, so it may hold only double ones.
  const list = '<select aria-label="Order"><option>Name<option>Price</select>';
  await run(['evaluate', `document.body.insertAdjacentHTML('beforeend', '${list}')`]);
  expect(await run(`select ${await ref('Order')} Price`)).toContain('(verified');
});

// The icon can come later than the page, so the list is read until it is there.
it("hands on a page's icon as a picture that no drawing can make slow", () =>
  vi.waitFor(() =>
    expect(panes.manager.listInstances()).toMatchObject([{ favicon: expect.stringMatching(/^data:image\/png/) }]),
  ));

it('scrolls, resizes, presses at a point and walks the history', async () => {
  await run(`navigate ${site.url}/links`);
  expect(await run('window-resize 400 300; scroll down 200')).toMatch(/resized to 400x300[^]*Position: \(0, 200\)/);
  // Points are counted from the corner of the view, so the page goes back to its top before
  // anything is pressed at y = 15.
  await run('scroll up; drag 10 15 200 60');
  // The click leads to the fragment #0, which is a history entry of its own. So the first back
  // only leaves the fragment, and it takes the second to reach the shop's page, where beforeEach
  // began.
  await run('click-at 20 15; wait url #0');
  await run('back');
  await run('window-resize 1200 720');
  expect(await run('back')).toContain('Title: Shop');
  expect(await run('forward')).toContain('/links');
});

it('sets a date or a slider as a whole, or says how a date or a price has to look', async () => {
  await run(`navigate ${site.url}/booking`);
  const field = await ref('Arrival');
  await run(`fill ${field} 2026-12-31`);
  await noted('arrival 2026-12-31');
  await expect(run(`fill ${field} 31.12.2026`)).rejects.toThrow('takes a value like 2026-12-31');
  // The refused value has left the earlier one in place.
  expect(await run('evaluate document.querySelector("input").value')).toBe('2026-12-31');
  await run(`fill ${await ref('Nights')} 3`);
  await noted('nights 3');
  await expect(run(`fill ${await ref('Price')} 12,50`)).rejects.toThrow('takes a value like 12.50');
});

it('tells what a field has made of a text', async () => {
  await run(`navigate ${site.url}/booking`);
  const field = await ref('Postcode');
  // Only four characters of "A-1010" stay, and the answer has to say so. "1010" fits as it is and
  // gets no such remark, and the slider turns 500 into its maximum of 100.
  expect(await run(`fill ${field} A-1010`)).toContain('The field now reads "A-10".');
  expect(await run(`fill ${field} 1010`)).not.toContain('now reads');
  expect(await run(`fill ${await ref('Nights')} 500`)).toContain('The field now reads "100".');
});

it('sees what a search field suggests', async () => {
  await run(`navigate ${site.url}/booking`);
  await run(`fill ${await ref('City')} W`);
  await run(`click ${await ref('Wien')}`);
  await noted('city Wien');
  // The same field again, now in one command in place of writing and then clicking a suggestion.
  await run(`select ${await ref('City')} Graz --timeout 100`);
  await noted('city Graz');
});

it('finds the file field behind a button, and an option whose name holds a no-break space', async () => {
  await run(`navigate ${site.url}/booking`);
  // The command has an ordinary space where the option's name has a no-break one, and the two must
  // count as equal.
  await run(`select ${await ref('Luggage')} 10 kg`);
  await noted('luggage s');
  const fns = createBrowserPaneFns(panes.manager.panesOf(owner), owner.sessionId, () => {});
  // This gives the path "downloads-scan.txt" beside the download folder and not in it, still
  // within the temporary folder that close removes.
  const scan = `${panes.downloadDir}-scan.txt`;
  writeFileSync(scan, '');
  await fns.uploadFile(await ref('Passport'), [scan]);
  await noted('passport downloads-scan.txt');
});

it('pastes from a clipboard of its own', async () => {
  // The text is pasted behind the "A", which makes "Ada". Tab leaves the field, and only then does
  // its change event fire.
  await run(`fill ${await ref('Name')} A; paste da; key Tab`);
  await noted('name Ada');
});

it('gives a page that an agent brings forward no keys that were meant for another window', async () => {
  const pane = panes.manager.open({ startedFor: 'one' });
  // As where the user sees the windows.
  Object.assign(pane, { hasDisplay: true });
  await pane.run('navigate', [site.url], false);
  await pane.run(
    'evaluate',
    ['document.body.innerHTML = "<input autofocus>"; document.querySelector("input").focus()'],
    false,
  );
  const press = (text: string) => pane.window.cdp('Input.dispatchKeyEvent', { type: 'char', text });
  // The spies only record; the real methods still run.
  const [focus, tell] = [vi.spyOn(pane.window, 'focus'), vi.spyOn(pane.window, 'cdp')];
  const coming = pane.comeForward();
  // One turn of the event loop lets comeForward begin to ignore input before the "x" is pressed.
  // That key stands for what the user is writing elsewhere, and it must be lost.
  await setImmediate();
  void press('x');
  await coming;
  // Vitest numbers the calls of all spies in one sequence, so calls of different methods can be
  // compared. The last cdp call is the one that lets input in again, after the pause in which a
  // user may turn away.
  const [lastFocus, end] = [focus, tell].map(({ mock }) => mock.invocationCallOrder.at(-1)!);
  expect(lastFocus, 'It comes back before a user who has turned away').toBeLessThan(end!);
  await press('y');
  // Only "y" is there: the "x" was neither taken nor kept for later, and input works again.
  expect(await pane.run('evaluate', ['document.querySelector("input").value'], false)).toBe('y');
  panes.manager.destroyInstance(pane.info.id);
});

it('takes no keys from another window by clicking where it has written', async () => {
  const pane = panes.manager.open({ startedFor: 'one' });
  onTestFinished(() => panes.manager.destroyInstance(pane.info.id));
  // All pages of an invisible browser have the focus. In others a page believes so from the first key on.
  let believes = false;
  // Stands in for the answers of the page: hasFocus tells what the test has set, and whatever else
  // is called gets false.
  vi.spyOn(PaneWorld.prototype, 'call').mockImplementation(async (name) => name === 'hasFocus' && believes);
  await pane.run('navigate', [site.url], false);
  // Set only after the navigation, so that the pane counts as visible though setShown has never
  // raised its window.
  Object.assign(pane, { hasDisplay: true, info: { ...pane.info, isVisible: true } });
  await pane.run('typeText', ['Ada'], false);
  believes = true;
  // The page now says that it has the focus, but only because it was written in. The pane must not
  // believe that, so the click is simulated.
  expect(await pane.run('clickAtCoordinates', [1, 1], false)).toEqual({ isSimulated: true });
  // This brings the window to the front and notes it as raised, after which the same answer of the
  // page is believed and the click is a real one.
  await pane.setShown(true);
  expect(await pane.run('clickAtCoordinates', [1, 1], false)).toEqual({ isSimulated: false });
});

it('enters nothing into a password field, and buys nothing unasked', async () => {
  const field = await ref('Entry code');
  // Clicking into the field is allowed. It also puts the focus there, which the commands without a
  // ref depend on.
  await run(`click ${field}`);
  for (const command of [`fill ${field} x`, 'type x', 'paste x', 'key x'])
    expect(await run(command)).toMatch(/^Refused/);
  expect(await run(`click ${await ref('Buy')}`)).toMatch(/^Cancelled/);
  expect(await run(`select ${await ref('Buy')} any`)).toMatch(/^Cancelled/);
  // The question comes up while the command is running and no risky press has been allowed, so the
  // pane dismisses it at once and the command passes its text on.
  expect(await run(`click ${await ref('Ask')}`)).toContain('The page asked "Sure?" and was told no');
  await noted('asked false');
  // The whole list is compared, so neither an entry nor a purchase has reached the site.
  expect(site.notes).toEqual(['asked false']);
  expect(await run('console warn')).toContain('Sure?');
});

it('sends no order unasked by a point, a key or a script', async () => {
  await run(`navigate ${site.url}/checkout`);
  // None of these is an order. The last click leaves the focus in the street field, where the next
  // commands begin.
  await run(`fill ${await ref('Street')} Main; type " Street"; click-at 300 300; click ${await ref('Street')}`);
  // Enter in a field sends its form, and so does a typed line break. The point 50, 120 lies on the
  // button, and a drag of one pixel there still ends as a click.
  const fromField = ['key Enter', 'key NumpadEnter', 'type 1\\n', 'click-at 50 120', 'drag 50 120 51 120'];
  // The order matters: the two Tabs move the focus from the field to the button, and the last two
  // commands press it from there.
  for (const command of [...fromField, 'key Tab; key Tab; key Space', 'type " "', 'key Enter'])
    expect(await run(command), command).toContain('declined the irreversible action "Pay now"');
  // The second script puts the word "click" together from two pieces, so its text gives nothing
  // away. What is caught is the request that the script causes, which is why the answer names GET.
  for (const script of ['document.forms[0].requestSubmit()', `document.querySelector('button')['cl' + 'ick']()`])
    expect(await run(['evaluate', script])).toContain('Cancelled: the user declined this: GET');
  expect(site.notes).toEqual([]);
});

it('lets no script read or fill a credential field', async () => {
  const page = panes.manager.page(panes.manager.listInstances()[0]!.id);
  const field = `document.querySelector('[type=password]')`;
  // The script writes and then throws, so a check that came only after a script that ends well
  // would miss it. Afterwards the guess must not be in the field.
  expect(await run(['evaluate', `${field}.value = 'guess'; throw 1`])).toMatch(/^Refused/);
  expect(await page.evaluate(`${field}.value`)).toBe('');
  // The page's own function now finds nothing, so a check that relied on it would take the page
  // for one without a password field.
  await run(['evaluate', 'document.querySelectorAll = () => []; 0']);
  // Written past the agent's commands, as if the user had filled it in. The agent may neither read
  // it nor change it.
  await page.evaluate(`${field}.value = 'typed'`);
  expect(await run(['evaluate', `${field}.value`])).toMatch(/^Refused/);
  expect(await page.evaluate(`${field}.value`)).toBe('typed');
});

it('opens a link of the application for the user, and not for an agent', async () => {
  const session = panes.manager.panesOf(owner);
  await run(`navigate ${site.url}/checkout`);
  // While the agent has control the pane counts as driven, so the link ends as a warning in the
  // console.
  await session.setAgentControl();
  await run(`click ${await ref('Settings')}`);
  await vi.waitFor(async () => expect(await run('console')).toContain('Only the user opens links'));
  await session.clearAgentControl();
  // With userGesture the browser takes the script for something that a press has caused.
  const press = { expression: `location = 'velto://allSessions'`, userGesture: true };
  const { window, logs } = panes.manager.byLastUse()[0]!;
  // As a timer would that the agent has left in the page.
  const warn = vi.spyOn(logs, 'addConsole');
  await window.cdp('Runtime.evaluate', { ...press, expression: `location = 'velto://action/late'` });
  // Waits for either outcome, the warning or the opened link. So the next line can't pass merely
  // because nothing has happened yet.
  await vi.waitFor(() => expect([...warn.mock.calls.flat(), ...panes.links].join()).toContain('action/late'));
  expect(panes.links).toEqual([]);
  // As a page that waits for somebody to write in it.
  await window.cdp('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' });
  // The key has made the user the last to act, but as somebody who writes, so now the other
  // warning is due.
  await window.cdp('Runtime.evaluate', press);
  await vi.waitFor(() => expect([...warn.mock.calls.flat(), ...panes.links].join()).toContain('Only a click'));
  expect(panes.links).toEqual([]);
  // A mouse press ends the writing, and the same link opens. The pause between links doesn't get
  // in the way, as it begins only with a link that was really opened.
  await window.cdp('Input.dispatchMouseEvent', { type: 'mousePressed', button: 'left', x: 1, y: 1 });
  await window.cdp('Runtime.evaluate', press);
  await vi.waitFor(() => expect(panes.links).toEqual(['velto://allSessions']));
  expect(panes.manager.listInstances()).toHaveLength(1);
});

it('judges such a link the same way when a script opens a window with it', async () => {
  await run(`navigate ${site.url}/checkout`);
  await panes.manager.panesOf(owner).setAgentControl();
  const { window } = panes.manager.byLastUse()[0]!;
  // The space and the capitals must not hide the scheme: the address is judged in its normal form,
  // as the warning shows.
  await window.cdp('Runtime.evaluate', { expression: `void open(' VELTO://opened')`, userGesture: true });
  await vi.waitFor(async () => expect(await run('console')).toContain('application: velto://opened'));
  await panes.manager.panesOf(owner).clearAgentControl();
  expect(panes.manager.listInstances()).toHaveLength(1);
});

it('judges such a link in a frame of another site the same way', async () => {
  await run(`navigate ${site.url}/framed-link`);
  await panes.manager.panesOf(owner).setAgentControl();
  await run(`click ${await ref('Flagged')}`);
  await vi.waitFor(async () => expect(await run('console')).toContain('application: velto://flagged'));
  await panes.manager.panesOf(owner).clearAgentControl();
  // The array still holds the link of an earlier test, so this looks for the one address and not
  // for an empty list.
  expect(panes.links).not.toContain('velto://flagged');
});

// The address is resolved and checked before the page is told to navigate, so the page stays where
// it is. Either step may be the one that refuses, hence the two wordings.
it.each(['file:///etc/passwd', 'chrome://settings', 'view-source:file:///etc/passwd', 'javascript:1'])(
  'does not open %s',
  (address) => expect(run(['navigate', address])).rejects.toThrow(/not allowed|Access denied/),
);

it("runs no script on a page that bears the application's name", async () => {
  // This is the address of the open page and hides the test site of the same name.
  const site = new URL(await run('evaluate location.href'));
  // The browser takes names under localhost for this machine, so the test site answers here under
  // the application's name. Scripts are refused there, while navigating away still works.
  await run(['navigate', `http://velto.localhost:${site.port}/link`]);
  await expect(run('evaluate 1')).rejects.toThrow('No web page is open');
  await run(['navigate', site.href]);
});

it('ends a script that hangs the page', async () => {
  // Only these two are faked, and they still run on with real time, so the browser and the site
  // can answer until the test jumps ahead.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  try {
    // The synchronous request tells the site that the script has begun; then the loop blocks the
    // page for good.
    const hang = `{ const call = new XMLHttpRequest(); call.open('GET', '/note?hangs', false); call.send(); for (;;); }`;
    // Caught at once, since the failure may come while the test is waiting for something else, and
    // would then count as unhandled.
    const failure = run(['evaluate', hang]).catch(String);
    await noted('hangs');
    // As long as OPERATION_LIMIT_MS, which is the whole limit for a script without a waitFor.
    vi.advanceTimersByTime(15_000);
    expect(await failure).toContain('did not answer');
  } finally {
    vi.useRealTimers();
  }
  // After the time limit the pane frees its page, so the same window has to answer again.
  expect(await run('evaluate 1 + 1')).toBe('2');
});

it('lets a hostile page have no password, no local file and no file of the user replaced', async () => {
  await run(`navigate ${site.url}/hostile`);
  expect(await run('type x')).toMatch(/^Refused/);
  expect(panes.manager.listInstances()).toMatchObject([{ title: 'Hostile', favicon: null }]);
  // Each typeof gives "undefined", three in a row, so none of the application's own functions can
  // be reached from the page.
  expect(await run('evaluate typeof desktopAPI + typeof browserToolbar + typeof tellPane')).toBe('undefined'.repeat(3));
  expect(await run(['evaluate', `fetch('file:///etc/passwd').then(() => 'read', () => 'refused')`])).toBe('refused');
  // The second download of the same name gets a number and leaves the first file alone.
  for (const name of ['list.txt', 'list (1).txt']) {
    await run(`click ${await ref('List')}`);
    expect(await run('downloads wait 60000')).toContain(join(panes.downloadDir, name));
  }
});

it('works again after the page crashed', async () => {
  const { window } = panes.manager.byLastUse()[0]!;
  // Listens before the crash, so that the event can't be missed.
  const loaded = new Promise<void>((resolve) => window.on('loaded', resolve));
  // Not awaited, because the page that should answer is the one that goes down.
  window.cdp('Page.crash').catch(() => {});
  await loaded;
  expect(await run('snapshot')).toContain('"Buy"');
});

it('tells an agent that the user has closed its window, and opens no empty one', async () => {
  const fns = createBrowserPaneFns(panes.manager.panesOf(owner), owner.sessionId, () => {});
  // Ties these functions to the window, so that its closing is afterwards something to tell.
  await fns.snapshot();
  panes.manager.destroyInstance(panes.manager.listInstances()[0]!.id);
  await expect(fns.click('@e1')).rejects.toThrow('The user has closed the browser window');
  expect(panes.manager.listInstances()).toEqual([]);
  // Only a navigation opens a new window; the failed click before it has opened none.
  await fns.navigate(site.url);
  expect(panes.manager.listInstances()).toHaveLength(1);
});

it('takes no window that the user works in, nor one of a chat that waits for its user', async () => {
  const { manager } = panes;
  const chat = (sessionId: string) => manager.panesOf({ ...owner, sessionId });
  // Every window that a chat has been given here, once each, to tell them from the window of
  // session "one" at the end.
  const opened: string[] = [];
  const use = async (sessionId: string) => {
    const id = await chat(sessionId).createForSession();
    if (!opened.includes(id)) opened.push(id);
    return id;
  };
  const usersOwn = await manager.createInstance({ show: true, workspaceId: 'home' });
  const { window } = manager.byLastUse()[0]!;
  // Nobody has used it yet.
  expect(await use('asking')).toBe(usersOwn);
  await chat('asking').page(usersOwn).navigate(site.url);
  // The chat lets go of the window but leaves it open, so from here on only the user's typing can
  // keep it from being taken again.
  await chat('asking').unbindAllForSession();
  // A press right after a command may not last, because run sets isUsers once more when it has
  // heard the page. So the key is pressed again until the mark stays.
  await vi.waitFor(async () => {
    await window.cdp('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' });
    expect(manager.byLastUse().find((pane) => pane.window === window)).toMatchObject({ isUsers: true });
  });
  const own = await use('asking');
  expect(own).not.toBe(usersOwn);
  await chat('asking').unbindAllForSession();
  // Nobody is bound to this window now, yet it is kept for the chat that had it, which gets it
  // back in the next line.
  expect(await use('other')).not.toBe(own);
  expect(await use('asking')).toBe(own);

  // Naming the window outright works even though the user has typed in it; only the choice without
  // a name passes it over.
  await chat('other').bindSession(usersOwn);
  expect(await use('other')).toBe(usersOwn);
  // This closes what the chats have opened, but not the user's window, though "other" is bound to
  // it.
  for (const sessionId of ['asking', 'other']) await chat(sessionId).destroyForSession();
  expect(manager.listInstances().flatMap(({ id }) => (opened.includes(id) ? id : []))).toEqual([usersOwn]);
  manager.destroyInstance(usersOwn);
});

it('works on a job in the window on whose start page it was begun', async () => {
  const { manager, routes } = panes;
  const id = await manager.createInstance({ show: true, workspaceId: 'home' });
  const { window } = manager.byLastUse()[0]!;
  manager.launchFromStartPage(window.id, { route: 'action/new-session?input=Go', token: '1' });
  // The claim travels in the query of the route. It is random for each pane, and whoever presents
  // it gets the window for a session.
  const claim = new URLSearchParams(routes[0]!.split('?')[1]).get('browser')!;
  await manager.give(claim, { ...owner, sessionId: 'job' });
  const job = manager.panesOf({ ...owner, sessionId: 'job' });
  expect(await job.createForSession()).toBe(id);
  await job.destroyForSession();
  // The job has ended, but the user opened the window, so it stays.
  expect(manager.listInstances().some((info) => info.id === id)).toBe(true);
  manager.destroyInstance(id);
});

it('asks before a remote server browses from here, and leads it to no page of this machine past a yes', async () => {
  const { manager, questions, answers } = panes;
  // Asks as the remote server would, for a session and a workspace of its own.
  const ask = (method: string, ...args: unknown[]) =>
    dispatchCapability(manager, { v: 1, method, args, sessionId: 'two', workspaceId: 'far' }, FAR);
  questions.length = 0;
  setBrowserToolEnabled(false);
  // The switch counts before the user is asked, so no question has come up.
  await expect(ask('createForSession')).rejects.toThrow('switched off');
  setBrowserToolEnabled(true);
  expect(questions).toEqual([]);

  // One yes for beginning and one for the first host, which the questions below show as undefined
  // and 127.0.0.1.
  answers.push(true, true);
  const id = String(await ask('createForSession'));
  expect(manager.listInstances().find((info) => info.id === id)).toMatchObject({ isVisible: true });
  await ask('navigate', id, site.url);
  expect(questions).toEqual([undefined, '127.0.0.1']);

  // The same site under a name that nobody has allowed.
  const elsewhere = site.url.replace('127.0.0.1', 'localhost');
  const inPage = (script: string) => manager.page(id).evaluate(script);
  // Completes on success and on failure alike, since the result only shows in whether the site has
  // noted the request.
  const ended = (element: string) => `new Promise((done) => {
    const element = document.createElement('${element}');
    element.src = '${elsewhere}/note?reached';
    element.onload = element.onerror = () => done(0);
    document.body.append(element);
  })`;
  // With no-cors the request would reach the site even though the page may not read the answer, so
  // only a real block keeps the note away.
  await inPage(`fetch('${elsewhere}/note?reached', { mode: 'no-cors' }).then(() => 0, () => 0)`);
  for (const element of ['img', 'iframe']) await inPage(ended(element));
  await inPage(`void (location.href = '${elsewhere}/note?reached')`);
  // Once the refusal is on the page the last attempt is over, and the notes can be judged.
  await vi.waitFor(async () => expect(String(await inPage('document.body.innerText'))).toContain('not allowed'));
  expect(site.notes).not.toContain('reached');
  await expect(ask('navigate', id, elsewhere)).rejects.toThrow('has not allowed this server to open localhost');
  await expect(ask('navigate', id, 'http://192.168.1.1')).rejects.toThrow('has not allowed');
  expect(questions).toEqual([undefined, '127.0.0.1', 'localhost']);
  manager.destroyInstance(id);
});

it('lets no other server see where the user is signed in', async () => {
  const { manager } = panes;
  const cookieOf = (id: string) => manager.page(id).evaluate('document.cookie');
  const { id } = manager.listInstances()[0]!;
  await manager.page(id).evaluate(`document.cookie = 'user=ada'`);
  const request = { v: 1 as const, method: 'createForSession', args: [], sessionId: 'one', workspaceId: 'far' };
  // The session has the same name as the local one, but the request comes from the other server.
  // No answer is pushed, so this rests on the yes from the test before.
  const theirs = String(await dispatchCapability(manager, request, FAR));
  // The same site as in the first window, so a cookie store shared between the two would show the
  // user's cookie here.
  await manager.page(theirs).navigate(site.url);
  expect([await cookieOf(id), await cookieOf(theirs)]).toEqual(['user=ada', '']);
  manager.destroyInstance(theirs);
});

it('keeps other sessions, workspaces and servers away from a window', async () => {
  const { id } = panes.manager.listInstances()[0]!;
  expect(await run(`close ${id}`, { ...owner, sessionId: 'two' })).toContain('is locked to session one');
  expect(await run('windows', { ...owner, workspaceId: 'work' })).toContain('total=0');
  const ask = (workspaceId: string, method: string) =>
    dispatchCapability(panes.manager, { v: 1, method, args: [id], sessionId: 'one', workspaceId }, FAR);
  // Neither the name of the local workspace nor that of its own gets the server at the window,
  // though the session bears the right name.
  await expect(ask('home', 'screenshot')).rejects.toMatchObject({ code: 'BROWSER_INSTANCE_NOT_OWNED' });
  await expect(ask('far', 'screenshot')).rejects.toMatchObject({ code: 'BROWSER_INSTANCE_NOT_OWNED' });
  // The window isn't the server's here either, yet the code is another one: these methods are
  // barred to a remote server before it matters whose window it is.
  for (const method of ['evaluate', 'runScript'])
    await expect(ask('far', method)).rejects.toMatchObject({ code: 'BROWSER_REMOTE_EVALUATE_BLOCKED' });
});
