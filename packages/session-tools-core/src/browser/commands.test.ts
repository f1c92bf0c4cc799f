/*
 * Tests how browser commands are split, checked and run, and what the guards hold back. Most cases
 * go through `executeBrowserToolCommand` with stubs for just the page functions they need, so a
 * command that reaches for another one fails its test. The parser and the label patterns are
 * called directly, with tables of inputs. The cases on changing pages use stubs whose answers
 * differ from one call to the next.
 */
import { expect, it, vi } from 'vitest';
import type { BrowserPaneFns } from '../browser-pane-fns.ts';
import { looksLikeCredentialField, looksLikeRiskyAction } from './guards.ts';
import { executeBrowserToolCommand } from './index.ts';
import { splitBatchCommands, tokenizeCommand } from './parse.ts';

/**
 * Runs in "allow-all" mode, so the guards for risky actions do not ask. The default `evaluate`
 * stands for the page's text, which the sign-in guard reads only when a marker is given.
 */
const run = (command: string | string[], fns: Partial<BrowserPaneFns> = {}, marker?: string) =>
  executeBrowserToolCommand({
    command,
    fns: { evaluate: async () => 'Please sign in', ...fns } as BrowserPaneFns,
    context: { getPermissionMode: () => 'allow-all', getSignedInMarker: async () => marker },
  });

// Semicolons split only outside quotes, and empty commands vanish. An apostrophe within a word
// opens no quote. In `type`, `\t` becomes a tab, while the path for `upload` keeps its `\r` and
// `\n` as written, or it would name another file.
it.each([
  [
    'fill @e1 "a;b;c"; click @e2',
    [
      ['fill', '@e1', 'a;b;c'],
      ['click', '@e2'],
    ],
  ],
  [`find "div[x='a;b']";;`, [['find', "div[x='a;b']"]]],
  [String.raw`type a\tb\q\; ""`, [['type', 'a\tb\\q\\;', '']]],
  [`type I'm sure it's 'a;b'`, [['type', "I'm", 'sure', "it's", 'a;b']]],
  [String.raw`evaluate $("h1").text() + '\n'`, [['evaluate', String.raw`$("h1").text() + '\n'`]]],
  [String.raw`evaluate $(\"h1\").text()`, [['evaluate', '$("h1").text()']]],
  [String.raw`evaluate "a = 'b\\n'; $(\"h1\")"`, [['evaluate', String.raw`a = 'b\n'; $("h1")`]]],
  [String.raw`upload @e1 C:\reports\new.pdf`, [['upload', '@e1', String.raw`C:\reports\new.pdf`]]],
])('reads %s', (text, commands) => {
  expect(splitBatchCommands(text).map(tokenizeCommand)).toEqual(commands);
});

// The stubs hold no `goBack`, so if the third case ran `back` before finding the open quote, the
// error would be a different one. "constructor" exists on every plain object and must still not
// pass for a command.
it.each([
  ['  ', 'Missing command'],
  [[], 'Missing command'],
  ['back; fill @e1 "open', 'unclosed quote'],
  ['constructor', 'Unknown browser_tool command'],
  ['click @e1 navigation soon', 'Invalid click timeout "soon"'],
  ['select @e1 --timeout 50', 'select requires ref and value'],
  ['screenshot-region 1 2 3 wide', 'must be numbers'],
])('refuses %j before it acts', (command, complaint) => expect(run(command)).rejects.toThrow(complaint));

// `snapshot` has no stub: running it would fail the test. The capitals show that the case of a
// verb does not matter.
it('ends a batch after a step that may change the page', async () => {
  const { output } = await run('BACK; snapshot', { goBack: async () => {} });
  expect(output).toContain('(stopped batch after "back"');
});

// The default page text lacks the marker "Welcome back", so the guard answers before the click,
// for which there is no stub.
it('clicks nothing where the sign-in has run out', async () => {
  expect((await run('click @e1', {}, 'Welcome back')).output).toMatch(/^Stopped/);
});

// In the first case the query is cut off and the countdown removed, so "Confirm (5:00)" and
// "Confirm (4:59)" compare as equal and the click goes ahead. Another address or label stops it.
// In the last case "Search" is not risky, so the second look yields no label, which differs from
// the one that was approved.
it.each([
  ['click-at 3 4', { url: 'https://news.test/a?t=1', label: 'Confirm (4:59)' }, 'Clicked'],
  ['click-at 3 4', { url: 'https://shop.test/', label: 'Confirm (5:00)' }, 'Stopped'],
  ['click-at 3 4', { label: 'Buy now' }, 'Stopped'],
  ['key Enter', { label: 'Search' }, 'Stopped'],
])('after "%s" was allowed and the page reads %j: %s', async (command, changes, report) => {
  // The page changes while the user is being asked, so the guard's first look sees the old facts
  // and its second the new ones.
  let facts = { url: 'https://news.test/a', label: 'Confirm (5:00)' };
  const confirmRiskyAction = async () => {
    facts = { ...facts, ...changes };
    return true;
  };
  const clickAtCoordinates = vi.fn(async () => ({ isSimulated: false }));
  const { output } = await executeBrowserToolCommand({
    command,
    fns: { describeElement: async () => facts, clickAtCoordinates, evaluate: async () => null } as never,
    context: { getPermissionMode: () => 'ask', confirmRiskyAction },
  });
  expect(output).toContain(report);
  expect(clickAtCoordinates).toHaveBeenCalledTimes(Number(report === 'Clicked'));
});

it.each([
  ['once the page shows the option by its text', 'United States', '(verified'],
  ['but says when the page keeps the old one', 'Germany', 'no sign of the new value'],
])('selects an option by its value, %s', async (_, shownLater, report) => {
  // The first snapshot shows "Germany" and later ones `shownLater`. The fallback below keeps the
  // stub answering however often the page is polled.
  const shown = ['Germany', shownLater];
  const { output } = await run('select @e1 US --timeout 100', {
    describeElement: async () => ({ type: 'select-one', name: '', id: '', label: '', url: '' }) as never,
    selectOption: async () => 'United States',
    snapshot: async () => ({
      url: '',
      title: '',
      nodes: [{ ref: '@e1', role: 'combobox', name: 'Country', value: shown.shift() ?? shownLater }],
    }),
  });
  expect(output).toContain(report);
});

// The window is brought to the front only where somebody can see it; without a display the output
// must not claim that it was shown.
it.each([true, false])('leaves a challenge to the user, with a display: %s', async (hasDisplay) => {
  const focusWindow = vi.fn();
  const { output } = await run('navigate example.com', {
    navigate: async (url) => ({ url, title: '' }),
    getNetworkLogs: async () => [],
    detectChallenge: async () => ({ detected: true, provider: 'unknown', signals: [] }),
    hasDisplay: async () => hasDisplay,
    releaseControl: vi.fn(),
    focusWindow,
  });
  expect(output.includes('Browser shown')).toBe(hasDisplay);
  expect(focusWindow).toHaveBeenCalledTimes(Number(hasDisplay));
});

// "Kup" counts only as a whole word, so "Kupony" passes. "Einkaufswagen" holds "kaufs" but not
// "kaufen".
it.each([
  ['Buy now', true],
  ['Jetzt KAUFEN', true],
  ['Eliminar cuenta', true],
  ['Megrendelés', true],
  ['Kup', true],
  ['ОПЛАТИТИ', true],
  ['注文する', true],
  ['立即支付', true],
  ['Einkaufswagen ansehen', false],
  ['Kupony', false],
])('a button "%s" is risky: %s', (label, expected) => expect(looksLikeRiskyAction(label)).toBe(expected));

// Each link nearly matches: "Preliminary" contains "eliminar", and "Összefoglalás" ends like
// "Szállásfoglalás". The lookarounds in the patterns tell them apart, so loosening one shows up
// here.
it('asks about no ordinary link whose words only hold those of a risky one', () => {
  const german = ['Quartalszahlen', 'Ankündigungen'];
  const hungarian = ['Vásárlói vélemények', 'Összefoglalás'];
  const free = ['Pobierz bezpłatnie', 'Безоплатна допомога', 'Скачать бесплатно'];
  const links = ['Preliminary results', ...german, ...hungarian, ...free, '詳細を確認する'];
  // Comparing lists instead of counts makes a failure name the labels that were judged wrongly.
  expect(links.filter(looksLikeRiskyAction)).toEqual([]);
  const buttons = ['Jetzt bezahlen', 'Vertrag kündigen', 'Vásárlás', 'Szállásfoglalás', 'Opłata', 'Сплатити', '確認'];
  expect(buttons.filter(looksLikeRiskyAction)).toEqual(buttons);
});

// "secret" matches inside a longer name, but "pin" needs word boundaries: the hyphen in "card-pin"
// gives one, while "shipping" has the letters without them.
it.each([
  [{ type: 'PASSWORD' }, true],
  [{ name: 'Kartennummer' }, true],
  [{ name: 'clientSecretKey' }, true],
  [{ id: 'card-pin' }, true],
  [{ name: 'shipping' }, false],
])('%j is a credential field: %s', (field, expected) => expect(looksLikeCredentialField(field)).toBe(expected));
