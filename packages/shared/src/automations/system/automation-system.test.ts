/*
 * Runs automations from a real file in a fresh folder against a fake clock, and checks the
 * prompts, denials, noted slips and history lines that come out. `start` writes the file and
 * builds the system, whose prompts gather in the shared `prompts`; `afterEach` disposes what is
 * left in `system`. The file is read when the configuration is first needed, or 1.5 seconds after
 * the start, so tests that spoil a sound file ask for the configuration first. The last three
 * tests call the history store directly.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { changeAutomationsFile } from '../config-file.ts';
import type { PendingPrompt } from '../events.ts';
import { compactEntries, readAutomationHistory, recordHistory } from '../history/store.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { getFileSlips } from '../../utils/disk/last-sound.ts';
import { noteWorkspaceFolder } from '../../utils/disk/workspace-presence.ts';
import { AutomationSystem } from './automation-system.ts';

let root: string;
let system: AutomationSystem | undefined;
let prompts: PendingPrompt[];
/**
 * Without a label the text begins `Go 2026-05-04T09:00:00`, so `slice(14, 22)` gives `09:00:00`.
 * With a label and no tick it is just `Go bug`.
 */
const actions = [{ type: 'prompt', prompt: 'Go $VELTO_LABEL$VELTO_UTC_TIME' }];
const file = () => join(root, 'automations.json');

/**
 * Each call overwrites the file and `system`, so a test that starts several disposes the earlier
 * ones itself.
 */
function start(automations: object): AutomationSystem {
  writeFileSync(file(), JSON.stringify({ automations, note: 'mine' }));
  const onPromptsReady = (ready: PendingPrompt[]) => void prompts.push(...ready);
  return (system = new AutomationSystem({
    workspaceId: 'w',
    workspaceRootPath: root,
    enableScheduler: true,
    onPromptsReady,
  }));
}

beforeEach(() => {
  root = freshConfigFolder();
  prompts = [];
  // Half a minute before 09:00, so the first tick is due after 30,000 ms.
  vi.useFakeTimers({ now: new Date('2026-05-04T08:59:30Z') });
});
afterEach(() => {
  system?.dispose();
  vi.useRealTimers();
});

it('handles each minute once, whether its timer comes early, the clock is set back or the machine slept', async () => {
  start({ SchedulerTick: [{ id: 'a', cron: '* * * * *', actions }] });
  // The clock now lags by 1 ms: the timer meant for 09:00:00 goes off at 08:59:59.999, and that
  // minute must still be told once, as 09:00:00.
  vi.setSystemTime(Date.now() - 1);
  await vi.advanceTimersByTimeAsync(30_001);
  // Back from 09:00:00 to 08:58:30. The 150 seconds pass 09:00 a second time and end at 09:01:00,
  // the one new minute.
  vi.setSystemTime(Date.now() - 90_000);
  await vi.advanceTimersByTimeAsync(150_000);
  // Setting the clock doesn't change how long a timer still has to run. The one for 09:02:00 had
  // 60 seconds left, so it goes off at 07:01:20; the minutes slept through are not made up for.
  vi.setSystemTime(new Date('2026-05-05T07:00:20Z'));
  await vi.advanceTimersByTimeAsync(100_000);
  expect(prompts.map(({ prompt }) => prompt.slice(14, 22))).toEqual(['09:00:00', '09:01:00', '07:01:20', '07:02:00']);
});

it.each([2, 9])('goes on at once after the clock was %i hours ahead for a moment', async (hours) => {
  start({ SchedulerTick: [{ id: 'a', cron: '* * * * *', actions }] });
  await vi.advanceTimersByTimeAsync(30_000);
  // With 2 hours, 09:00:00 becomes 11:00:00 and the next tick is 11:01:00. Once the clock is back
  // at 09:01:00, 09:02 and 09:03 must come although they lie before the last minute handled.
  vi.setSystemTime(Date.now() + hours * 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  vi.setSystemTime(new Date('2026-05-04T09:01:00Z'));
  await vi.advanceTimersByTimeAsync(120_000);
  const ahead = `${String(9 + hours).padStart(2, '0')}:01:00`;
  expect(prompts.map(({ prompt }) => prompt.slice(14, 22))).toEqual(['09:00:00', ahead, '09:02:00', '09:03:00']);
});

it('does not wait for the time that a clock showed which was wrong at the start', async () => {
  start({ SchedulerTick: [{ id: 'a', cron: '* * * * *', actions }] });
  // The timer still has 30 seconds to run, so it goes off at 07:00:01. A scheduler that held on to
  // 09:00 would stay silent for two hours.
  vi.setSystemTime(new Date('2026-05-04T06:59:31Z'));
  await vi.advanceTimersByTimeAsync(90_000);
  expect(prompts.map(({ prompt }) => prompt.slice(14, 22))).toEqual(['07:00:01', '07:01:00']);
});

it('gives each automation an id of its own without losing what the user wrote, and keeps its automations when the file breaks', async () => {
  const copied = { id: 'a', actions };
  const running = start({ LabelAdd: [{ actions }], Stop: [copied, copied] });
  // Long enough for the delayed first read, which also has the missing ids written to the file.
  await vi.advanceTimersByTimeAsync(2000);
  const stored = JSON.parse(readFileSync(file(), 'utf8'));
  expect(stored.note).toBe('mine');
  // Of two automations with the same id the first keeps it, and the second gets a new one.
  expect(stored.automations.Stop).toEqual([copied, { id: expect.stringMatching(/^\w{8}$/), actions }]);
  writeFileSync(file(), '{ "automations":');
  expect(running.reloadConfig().success).toBe(false);
  await running.updateSessionMetadata('s', { labels: ['bug'] });
  expect(prompts).toMatchObject([{ prompt: 'Go bug', matcherId: stored.automations.LabelAdd[0].id }]);
  // The line before could also pass if neither side had an id.
  expect(prompts[0]!.matcherId).toBeTruthy();
});

describe('a slip in the file', () => {
  const deny = { id: 'd', matcher: '^Bash$', actions: [{ type: 'deny', reason: 'No' }] };
  const prompt = { id: 'p', name: 'Bug', actions };
  const schedule = { id: 's', name: 'Daily', cron: '0 9 * * *', actions };
  const sound = { PreToolUse: [deny], LabelAdd: [prompt], SchedulerTick: [schedule] };
  // The last value is the name a slip is reported under: the automation's own, one derived from
  // the denial, or else the event.
  const slips: [string, object, string][] = [
    ['a time of four fields', { SchedulerTick: [{ ...schedule, cron: '0 9 * *' }] }, 'Daily'],
    ['an empty prompt', { SchedulerTick: [{ ...schedule, actions: [{ type: 'prompt', prompt: '' }] }] }, 'Daily'],
    ['no list', { SchedulerTick: schedule }, 'SchedulerTick'],
    ['half an expression', { PreToolUse: [{ ...deny, matcher: '^(Bash' }] }, 'Deny: No'],
    ['a misspelt action', { PreToolUse: [{ ...deny, actions: [{ type: 'dney' }] }] }, 'PreToolUse'],
    ['a misspelt event', { PreToolUse: undefined, PreTolUse: [deny] }, 'Deny: No'],
  ];

  const works = async (running: AutomationSystem) => {
    prompts = [];
    // A new label differs from the last state, so the one LabelAdd automation gives one prompt.
    await running.updateSessionMetadata('s', { labels: [`${Math.random()}`] });
    return [prompts.length, running.evaluateToolDeny('PreToolUse', { tool_name: 'Bash' })?.reason];
  };

  it.each(slips)('stops only the automation that has it, and no denial: %s', async (_name, change, names) => {
    start(sound).getConfig();
    system!.dispose();
    // The second start can rely only on what the first one stored, so that must hold the denial as
    // well.
    for (const running of [start({ ...sound, ...change }), start({ ...sound, ...change })]) {
      expect(await works(running)).toEqual([1, 'No']);
      expect(getFileSlips()).toEqual([{ path: file(), spoils: 'some', names }]);
      running.dispose();
    }
    // A sound file that no longer has the denial does end it, and clears the slip.
    expect(await works(start({ LabelAdd: [prompt] }))).toEqual([1, undefined]);
    expect(getFileSlips()).toEqual([]);
  });

  it.each([
    ['cut off', '{"automations": {"Pre'],
    ['empty', ''],
    ['zeros', '\0\0\0'],
    ['a comma too many', JSON.stringify({ automations: sound }).replace(']', ',]')],
    ['a value of the wrong kind', '{"automations": "PreToolUse"}'],
    ['a misspelt name', JSON.stringify({ automation: sound })],
  ])('leaves all as it was, also after a start: %s', async (_name, text) => {
    start(sound).getConfig();
    writeFileSync(file(), text);
    system!.reloadConfig();
    expect(await works(system!)).toEqual([1, 'No']);
    system!.dispose();
    // Built by hand, since `start` would overwrite the broken file.
    const again = new AutomationSystem({
      workspaceId: 'w',
      workspaceRootPath: root,
      onPromptsReady: (ready) => void prompts.push(...ready),
    });
    expect(await works(again)).toEqual([1, 'No']);
    expect(getFileSlips()).toEqual([{ path: file(), spoils: 'automations' }]);
    again.dispose();
  });

  it.each(['', '\0\0\0'])('ends nothing with the next change, where the file has lost all: %j', async (text) => {
    start(sound).getConfig();
    writeFileSync(file(), text);
    // The change must build on the last sound file: `Stop` written alone would make a sound file
    // without the denial.
    await changeAutomationsFile(root, ({ automations }) => Boolean(Object.assign(automations!, { Stop: [prompt] })));
    system!.reloadConfig();
    expect(await works(system!)).toEqual([1, 'No']);
    expect(Object.keys(system!.getConfig().automations)).toContain('Stop');
  });
});

it('takes a chat whose status nobody has set for one to do', async () => {
  const conditions = [{ condition: 'state', field: 'sessionStatus', from: 'todo', to: 'done' }];
  const running = start({ SessionStatusChange: [{ conditions, actions }] });
  expect(await running.updateSessionMetadata('s', {})).toEqual([]);
  expect(await running.updateSessionMetadata('s', { sessionStatus: 'todo' })).toEqual([]);
  await running.updateSessionMetadata('s', {});
  await running.updateSessionMetadata('s', { sessionStatus: 'done' });
  expect(prompts).toHaveLength(1);
});

it('ends a burst, and says so once, also after a torn line of history', async () => {
  // The fragment has no line end, so an entry put straight after it would be unreadable too.
  appendFileSync(logPlaceOf(root, 'automations-history.jsonl'), '{"id":"a","ts');
  const running = start({ PreToolUse: [{ id: 'a', actions }] });
  for (let call = 0; call < 8; call++) await running.executeAgentEvent('PreToolUse', {}, undefined, { sessionId: 's' });
  await vi.advanceTimersByTimeAsync(100);
  // Five of the eight calls give a prompt. The refusal leaves one history entry, while the event
  // log holds all eight.
  expect(prompts).toHaveLength(5);
  expect(readAutomationHistory(root)).toMatchObject([{ ok: false, error: expect.stringContaining('5 sessions') }]);
  expect(readFileSync(logPlaceOf(root, 'events.jsonl'), 'utf8').trim().split('\n')).toHaveLength(8);
});

it('denies a tool by the first automation that is switched on and fits', () => {
  const deny = (name: string, enabled: boolean) => ({
    id: name,
    name,
    enabled,
    matcher: '^Bash$',
    actions: [{ type: 'deny' }],
  });
  const running = start({ PreToolUse: [deny('Off', false), deny('First', true), deny('Second', true)] });
  expect(running.evaluateToolDeny('PreToolUse', { tool_name: 'Read' })).toBeUndefined();
  // `Off` fits but is switched off, and `Second` comes too late. Without a `reason` the text is
  // made from the name.
  expect(running.evaluateToolDeny('PreToolUse', { tool_name: 'Bash' })?.reason).toBe(
    'Blocked by the "First" automation.',
  );
});

it('shows what became of a run that no drive could take down, and writes it with the next one', async () => {
  const away = join(root, 'away');
  // The folder doesn't exist yet, so the entry can't be written, but it must still show up when
  // history is read.
  await recordHistory(away, { id: 'a', ts: 1, ok: false });
  expect(readAutomationHistory(away)).toMatchObject([{ ts: 1 }]);
  mkdirSync(away);
  await recordHistory(away, { id: 'a', ts: 2, ok: true });
  expect(readFileSync(logPlaceOf(away, 'automations-history.jsonl'), 'utf8').match(/"ts":./g)).toEqual([
    '"ts":1',
    '"ts":2',
  ]);
  expect(readAutomationHistory(away)).toHaveLength(2);
});

it('writes no log into what has the place of a workspace that was moved', async () => {
  const place = join(root, 'shop');
  mkdirSync(place);
  noteWorkspaceFolder(place);
  renameSync(place, join(root, 'store'));
  // A new folder at the old path is not the one that was noted.
  mkdirSync(place);
  await recordHistory(place, { id: 'a', ts: 1, ok: true });
  expect(readdirSync(place)).toEqual([]);
});

it('compacts history to the newest lines of each automation', () => {
  const lines = ['{"id":"a","n":1}', '{"id":"b"}', 'torn', '{"id":"a","n":2}'];
  // With one line for each automation, `b` and the later `a` stay in their order and the torn line
  // goes. Where nothing is to be dropped, the answer is undefined.
  expect(compactEntries(lines.join('\n'), 1)).toBe(`${lines[1]}\n${lines[3]}\n`);
  expect(compactEntries(`${lines[0]}\n`, 1)).toBeUndefined();
});
