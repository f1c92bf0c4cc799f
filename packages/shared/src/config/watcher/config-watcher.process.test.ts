/*
 * Runs a real watcher on a real config folder and checks which callbacks are called, in what order
 * and how often. Before each test a fresh folder gets a first workspace with one source and one
 * skill. The start helper opens the watcher with a recorder for each listed callback, the test
 * then changes files as an editor, mv, git or the application would, and settled returns what was
 * recorded once it has gone quiet. File events and debounce timers are real, so the pauses have to
 * be longer than the debounce.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { loadAllSkills } from '../../skills/storage.ts';
import { atomicWriteFileSync } from '../../utils/disk/files.ts';
import { ensureFirstWorkspace } from '../first-run.ts';
import { addLlmConnection } from '../llm/llm-connection-store.ts';
import { setSpellCheck } from '../settings.ts';
import { type ConfigWatcher, type ConfigWatcherCallbacks, createConfigWatcher } from './config-watcher.ts';

/**
 * The folder holds the files of the whole application, root those of its one workspace.
 */
let folder: string;
let root: string;
let watcher: ConfigWatcher | undefined;
/** What was reported: the callback's name and its first argument. */
let reports: string[];

beforeEach(() => {
  folder = freshConfigFolder();
  root = ensureFirstWorkspace()!.rootPath;
  write('sources/linear/config.json', source('Linear'));
  write('sources/linear/guide.md', '# Linear');
  write('skills/notes/SKILL.md', skill('Notes'));
});
afterEach(() => {
  // A watcher left running would push into the reports of the next test, because the recorders
  // write to whatever array the variable holds at that time.
  watcher?.stop();
  watcher = undefined;
});

const source = (name: string) => ({
  slug: 'linear',
  name,
  type: 'mcp',
  mcp: { transport: 'http', url: 'https://a.example' },
});
const skill = (name: string) => `---\nname: ${name}\ndescription: x\n---\nDo it.\n`;

function write(path: string, content: unknown): void {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

/**
 * The satisfies clause turns a misspelt name into a type error. Callbacks that are not listed,
 * such as onFlowsChange or onSessionGone, are not recorded, so a test here would not notice them.
 */
const CALLBACKS = [
  'onConfigChange', 'onLlmConnectionsChange', 'onPreferencesChange', 'onAppThemeChange', 'onPresetThemeChange',
  'onPresetThemesListChange', 'onDefaultPermissionsChange', 'onValidationError', 'onError',
  'onWorkspacePermissionsChange', 'onSourcePermissionsChange', 'onAutomationsConfigChange', 'onSourceChange',
  'onSourcesListChange', 'onSourceGuideChange', 'onSkillChange', 'onSkillsListChange', 'onStatusConfigChange',
  'onStatusIconChange', 'onLabelConfigChange', 'onSessionMetadataChange',
] as const satisfies readonly (keyof ConfigWatcherCallbacks)[]; // prettier-ignore

async function start(path = root): Promise<void> {
  reports = [];
  // Keeps a text argument and marks null, and leaves out other values. A call with "linear" and
  // null gives "onSourceChange linear null", while onConfigChange with its config gives just the
  // name.
  const record = (name: string) => (first: unknown, second?: unknown) => {
    const detail = typeof first === 'string' ? ` ${first}` : first === null ? ' null' : '';
    reports.push(`${name}${detail}${second === null ? ' null' : ''}`);
  };
  watcher = createConfigWatcher(path, Object.fromEntries(CALLBACKS.map((name) => [name, record(name)])));
  // Longer than the debounce of 100 ms, so files that were there before the start would show up
  // here if they were wrongly reported as changes.
  await wait(150);
  expect(reports).toEqual([]);
}

/** Waits until something was reported and then nothing more for a while. */
async function settled(): Promise<string[]> {
  await vi.waitFor(() => expect(reports).not.toEqual([]));
  // Ends when a pause of 240 ms adds nothing. With one report, before goes from -1 to 1, and after
  // the pause 1 < 1 is false; a second report during the pause makes it 1 < 2 and brings another
  // round.
  for (let before = -1; before < reports.length; await wait(240)) before = reports.length;
  // Empties the array as well, so the next call sees just what came after this one.
  return reports.splice(0);
}

describe('an edit is told once', () => {
  it('by an editor that replaces the file', async () => {
    await start();
    // The three replacements follow each other without a pause, fall under one debounce key and
    // must come out as one report.
    for (const name of ['A', 'B', 'C'])
      atomicWriteFileSync(join(root, 'sources/linear/config.json'), JSON.stringify(source(name)));
    expect(await settled()).toEqual(['onSourceChange linear']);
    writeFileSync(join(root, 'labels/config.json~'), '{"version":1,"labels":[]}');
    // Here the old file is moved away before the new one takes its name, so for a moment there is
    // no config.json. That gap must not lead to a second report.
    renameSync(join(root, 'labels/config.json'), join(root, 'labels/old'));
    renameSync(join(root, 'labels/config.json~'), join(root, 'labels/config.json'));
    expect(await settled()).toEqual(['onLabelConfigChange my-workspace']);
  });

  it('by mv, of a file and of the folder around it', async () => {
    await start();
    writeFileSync(join(folder, 'new.json'), '{"automations":{}}');
    renameSync(join(folder, 'new.json'), join(root, 'automations.json'));
    expect(await settled()).toEqual(['onAutomationsConfigChange my-workspace']);
    // No file inside the folder is written in place this time. The change has to be noticed from
    // the exchange of the folder alone.
    cpSync(join(root, 'labels'), join(folder, 'labels'), { recursive: true });
    renameSync(join(root, 'labels'), join(folder, 'old-labels'));
    renameSync(join(folder, 'labels'), join(root, 'labels'));
    expect(await settled()).toEqual(['onLabelConfigChange my-workspace']);
  });

  it('by a git checkout of the whole folder', async () => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@a.example', ...args], {
        cwd: root,
        stdio: 'ignore',
      });
    const commit = (message: string) => {
      git('add', '-A');
      git('commit', '-q', '-m', message);
    };
    git('init', '-q', '-b', 'one');
    commit('one');
    git('checkout', '-q', '-b', 'two');
    write('sources/linear/config.json', source('Two'));
    write('skills/notes/SKILL.md', skill('Two'));
    write('automations.json', '{}');
    write('labels/config.json', { version: 1, labels: [] });
    commit('two');
    // The watcher starts on branch two, so that either checkout rewrites the same four files. The
    // reports are sorted because their order depends on the order in which git writes.
    await start();
    git('checkout', '-q', 'one');
    const expected = [
      'onAutomationsConfigChange my-workspace',
      'onLabelConfigChange my-workspace',
      'onSkillChange notes',
      'onSourceChange linear',
    ];
    expect((await settled()).toSorted()).toEqual(expected);
    git('checkout', '-q', 'two');
    expect((await settled()).toSorted()).toEqual(expected);
  });
});

it('goes on when the whole workspace folder is another one', async () => {
  await start();
  renameSync(root, `${root}-old`);
  cpSync(`${root}-old`, root, { recursive: true });
  // More may be reported when everything is replaced, so these two need only be among the reports.
  // The write after it shows that the watch follows the new folder and not the one that was moved
  // away.
  expect(await settled()).toEqual(
    expect.arrayContaining(['onLabelConfigChange my-workspace', 'onSourceChange linear']),
  );
  write('labels/config.json', { version: 1, labels: [] });
  expect(await settled()).toEqual(['onLabelConfigChange my-workspace']);
});

it('tells of what happens while it starts', async () => {
  reports = [];
  // The write follows at once, without the pause that the start helper makes, and must be reported
  // exactly once.
  watcher = createConfigWatcher(root, { onLabelConfigChange: () => reports.push('labels') });
  write('labels/config.json', { version: 1, labels: [] });
  expect(await settled()).toEqual(['labels']);
});

describe('sources', () => {
  it('are told when their file is there, however late it comes', async () => {
    await start();
    mkdirSync(join(root, 'sources/github'));
    expect(await settled()).toEqual(['onSourcesListChange']);
    write('sources/github/config.json', { ...source('GitHub'), slug: 'github' });
    expect(await settled()).toEqual(['onSourceChange github']);
    mkdirSync(join(root, 'sources/later'));
    // Half the debounce, so the config file arrives while the new folder is still waiting to be
    // handled. Sets are compared because the order of the two reports, and whether one repeats, is
    // left open.
    await wait(50);
    write('sources/later/config.json', { ...source('Later'), slug: 'later' });
    expect(new Set(await settled())).toEqual(new Set(['onSourceChange later', 'onSourcesListChange']));
    write('sources/later/icon.svg', '<svg/>');
    expect(await settled()).toEqual(['onSourceChange later']);
  });

  it('that are invalid are not loaded, and those that go are told as gone', async () => {
    await start();
    write('sources/linear/config.json', { slug: 'linear' });
    expect(await settled()).toEqual(['onValidationError sources/linear/config.json']);
    rmSync(join(root, 'sources'), { recursive: true });
    expect(await settled()).toEqual(['onSourceChange linear null', 'onSourcesListChange']);
  });
});

it('tells of skills that are renamed or gone with their folder, and lists them anew', async () => {
  await start();
  // Fills the skills cache. If the watcher did not drop it, the later calls would still return the
  // old list.
  loadAllSkills(root);
  renameSync(join(root, 'skills/notes'), join(root, 'skills/memos'));
  expect(await settled()).toEqual(['onSkillChange memos', 'onSkillChange notes null', 'onSkillsListChange']);
  expect(loadAllSkills(root).map(({ slug }) => slug)).toEqual(['memos']);
  rmSync(join(root, 'skills'), { recursive: true });
  expect(await settled()).toEqual(['onSkillChange memos null', 'onSkillsListChange']);
  expect(loadAllSkills(root)).toEqual([]);
});

it('tells settings and connections apart', async () => {
  await start();
  setSpellCheck(true);
  expect(await settled()).toEqual(['onConfigChange']);
  addLlmConnection({ slug: 'a', name: 'A', providerType: 'anthropic', authType: 'api_key' });
  expect(await settled()).toEqual(['onConfigChange', 'onLlmConnectionsChange']);
  // JSON that breaks off, as in a half-written file. The validation error must be the only report,
  // with no onConfigChange after it.
  writeFileSync(join(folder, 'config.json'), '{"workspaces":');
  expect(await settled()).toEqual(['onValidationError config.json']);
});

it('follows themes, preferences and default permissions', async () => {
  await start();
  writeFileSync(join(folder, 'theme.json'), '{}');
  expect(await settled()).toEqual(['onAppThemeChange']);
  rmSync(join(folder, 'theme.json'));
  expect(await settled()).toEqual(['onAppThemeChange null']);
  writeFileSync(join(folder, 'themes/mine.json'), '{}');
  expect(await settled()).toEqual(['onPresetThemeChange mine', 'onPresetThemesListChange']);
  rmSync(join(folder, 'themes/mine.json'));
  expect(await settled()).toEqual(['onPresetThemeChange mine null', 'onPresetThemesListChange']);
  writeFileSync(join(folder, 'preferences.json'), '{}');
  expect(await settled()).toEqual(['onPreferencesChange']);
  writeFileSync(join(folder, 'permissions/default.json'), '{}');
  expect(await settled()).toEqual(['onDefaultPermissionsChange']);
});

it('takes changes that its caller made, until it is stopped', async () => {
  // Written before the start and not touched again, so the report that follows comes from
  // notifyFileChange and not from the file system.
  write('sessions/s1/session.jsonl', `${JSON.stringify({ id: 's1', lastUsedAt: 1 })}\n`);
  await start();
  watcher!.notifyFileChange('sessions/s1/session.jsonl');
  expect(await settled()).toEqual(['onSessionMetadataChange s1']);
  watcher!.notifyFileChange('sources\\linear\\guide.md');
  expect(await settled()).toEqual(['onSourceGuideChange linear', 'onSourceChange linear']);
  watcher!.notifyFileChange('labels/config.json');
  // Comes within the debounce of the change just announced, so that one must be dropped. The calls
  // after it check that neither an announced change nor one on disk gets through any more.
  watcher!.stop();
  watcher!.notifyFileChange('labels/config.json');
  utimesSync(join(root, 'labels/config.json'), 1, 1);
  await wait(400);
  expect(reports).toEqual([]);
});
