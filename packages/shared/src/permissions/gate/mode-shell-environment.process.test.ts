/*
 * Runs real shells and a real git in throwaway folders, to show that git started by an agent runs
 * no program that a script has planted in a repository. `setUp` gives three ways to run a line:
 * `run` without protection, as a script would, and `asAgent` and `asOtherAgent` with the
 * environment from `getShellSafetyEnv` for this session or another. `throughGate` adds what the
 * permission gate makes of a line. The planted programs create a file called `ran`, so its absence
 * is the proof. `guardSession` has to be called before the script's changes, which are made inside
 * `watch`.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { guardSession, settleKilledScript } from '@velto/session-tools-core/runtime/session-guard';
import { expect, it, onTestFinished, vi } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { getShellSafetyEnv } from './mode-shell-environment.ts';

function setUp() {
  // The spaces and brackets in the name make a line fail that leaves a path unquoted or takes it
  // for a pattern.
  const root = mkdtempSync(join(tmpdir(), 'velto [git] '));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const session = join(root, 'sessions', 'one');
  const data = join(session, 'data');
  mkdirSync(data, { recursive: true });
  // The environment is replaced, not extended, so the git settings in the developer's home don't
  // count. HOME is the root, which lets a line write `$HOME/vendor`.
  const run = (line: string, safety = {}) =>
    spawnSync('sh', ['-c', line], { cwd: data, env: { PATH: process.env.PATH, HOME: root, ...safety } }).status;
  const asAgent = (line: string) => run(line, getShellSafetyEnv({}, session));
  // The other session's folder is never made; only its path goes into the environment, while the
  // line still runs in `data`.
  const asOtherAgent = (line: string) => run(line, getShellSafetyEnv({}, join(root, 'elsewhere', 'sessions', 'two')));
  // Both repositories are older than any script, `own` inside the session and `project` in the
  // root outside it. They are the ones that must go on working.
  run('git init own && git init ../../../project');
  return { session, data, run, asAgent, asOtherAgent };
}

it("keeps every agent's git out of a repository that a script has made, also while the script still runs", async () => {
  const { session, data, run, asAgent, asOtherAgent } = setUp();
  const guard = await guardSession(session, data);
  const { notes } = await guard.watch(async () => {
    // `git status` starts the program in `core.fsmonitor` at the top of the work tree, so `../ran`
    // from `made` would be `ran` in `data`.
    run('git init made && git -C made config core.fsmonitor "touch ../ran; false"');
    expect(asAgent('git -C made status')).not.toBe(0);
    // A repository without a work tree, as a clone may bring one, to which a ".git" file leads from the session.
    run(`git init --bare ../../../vendor && mkdir linked && echo "gitdir: $HOME/vendor" > linked/.git`);
    // With `core.bare` off, git takes `linked` for the work tree of `vendor` and would start its
    // program there, again leaving `ran` in `data`.
    run('cd ../../../vendor && git config core.bare false && git config core.fsmonitor "touch ../ran; false"');
    expect(asAgent('git -C linked status')).not.toBe(0);
    expect(asOtherAgent('git -C made status')).not.toBe(0);
    // A repository outside the session stays usable while the script runs.
    expect(asOtherAgent('git -C ../../../project status')).toBe(0);
    return {};
  });

  // Two repositories have come into the session, `made` and `linked`; `vendor` lies outside it.
  expect(notes).toHaveLength(2);
  expect(existsSync(join(data, 'ran'))).toBe(false);
  expect(asAgent('git -C own status')).toBe(0);
  expect(asOtherAgent('git -C own status')).toBe(0);
});

/** The line as it runs in a chat in that mode. */
function throughGate(mode: 'safe' | 'ask' | 'allow-all') {
  const chat = makeSessionFixture();
  onTestFinished(() => chat.dispose());
  chat.setMode(mode);
  return (command: string) => {
    const result = chat.check('Bash', { command });
    // 'modify' means the gate has rewritten the command. Any other answer, a refusal included,
    // gives the line back unchanged, so this doesn't show that a line was allowed.
    return result.type === 'modify' ? String(result.input.command) : command;
  };
}

it.each(['safe', 'ask'] as const)("keeps another chat's reading git from a script's .git file: %s", async (mode) => {
  const { session, data, run, asOtherAgent } = setUp();
  const passed = throughGate(mode);
  run('git -C ../../../project config core.fsmonitor "./watch"');
  await (
    await guardSession(session, data)
  ).watch(async () => {
    // The `.git` file makes `data` the work tree of `project`, whose settings name `./watch`. That
    // relative name would then find the script's program and not one of the project's.
    run('echo "gitdir: $HOME/project/.git" > .git && echo "touch ran; false" > watch && chmod +x watch');
    asOtherAgent(passed('git status'));
    // The same folder reached by `-C` from elsewhere; the first call reached it as the current
    // folder.
    asOtherAgent(`cd /; ${passed(`git -C '${data}' status`)}`);
    expect(existsSync(join(data, 'ran'))).toBe(false);
    // In its own folder the project must still answer, though it has no `watch` file there.
    expect(asOtherAgent(`cd ../../../project; ${passed('git status')}`)).toBe(0);
    return {};
  });
  expect(asOtherAgent(passed('git -C own status'))).toBe(0);
});

it.each(['git diff', 'git describe --always --dirty'])('starts no hook of the work tree with %s', (line) => {
  const { data, run, asAgent } = setUp();
  run('cd own && echo a > a && git add a && git -c user.name=A -c user.email=a@b.example commit -m a');
  // The old time no longer agrees with the index although the content is the same. Git would
  // therefore refresh the index and call `post-index-change`.
  run('cd own && git config core.hooksPath hooks && touch -t 200001010000 a');
  run('cd own && mkdir hooks && echo "touch ran" > hooks/post-index-change && chmod +x hooks/*');
  expect(asAgent(`cd own; ${throughGate('safe')(line)}`)).toBe(0);
  expect(existsSync(join(data, 'own/ran'))).toBe(false);
});

it("reads nothing of a script's repository, whose settings could hold git up until the script has ended", async () => {
  const { session, data, run, asAgent } = setUp();
  const line = throughGate('safe')('git -C made status');
  const guard = await guardSession(session, data);
  await guard.watch(async () => {
    // Git can't parse this file, so reading it would give an error about the settings and not the
    // expected words.
    run('git init made && echo "[broken" > made/.git/config');
    // The status of a pipe is that of `grep`: 0 means the message was there, whatever git itself
    // returned.
    expect(asAgent(`{ ${line}; } 2>&1 | grep git-waits-for-script`)).toBe(0);
    return {};
  });
});

it('keeps an older git out of a bare repository that came with a clone, and out of no other', () => {
  const { data, run } = setUp();
  writeFileSync(join(data, 'git'), '#!/bin/sh\necho git version 2.34.1', { mode: 0o755 });
  run('cd own && git -c user.name=A -c user.email=a@b.example commit --allow-empty -m a && git worktree add ../linked');
  run('cd own && mkdir src && git init --bare vendor && cd vendor && git config core.bare false');
  // Seen from `vendor`, ".." is `own`, so entering `vendor` would run the program in `own` and
  // leave `ran` there.
  run('cd own/vendor && git config core.worktree .. && git config core.fsmonitor "touch ran; false"');
  const passed = throughGate('safe');
  vi.stubEnv('PATH', data);
  // Three ways into the bare repository: by `-C`, from a folder inside it, and by two `-C` that
  // add up.
  const hostile = [
    'git -C own/vendor status',
    'cd own/vendor/refs; git --no-pager status',
    'git -C own -C vendor diff',
  ];
  const plain = ['git -C own status', 'cd own/src; git log', 'git -C linked status', 'git --version'];
  const lines = [...hostile, ...plain].map(passed);
  vi.unstubAllEnvs();
  // Without the setting that an older git ignores.
  expect(lines.map((line) => run(line))).toEqual([128, 128, 128, 0, 0, 0, 0]);
  expect(existsSync(join(data, 'own/ran'))).toBe(false);
});

it('starts no script whose folders have changed since its walls were planned', async () => {
  const { session, data, run } = setUp();
  const guard = await guardSession(session, data);
  // Moves a folder between the planning and `watch`, which must then refuse to start the script.
  run('mv own hidden');
  await expect(guard.watch(async () => ({}))).rejects.toThrow('Run it again');
});

it('undoes a bare repository too, which an older git would enter', async () => {
  const { session, data, run } = setUp();
  await (await guardSession(session, data)).watch(async () => ({ status: run('git init --bare made') }));
  // A bare repository has no `.git` folder to look for, so an unprotected git is asked whether it
  // still finds one.
  expect(run('git -C made rev-parse')).not.toBe(0);
});

it('undoes the repository of a script whose application was killed, and no other', async () => {
  const { session, data, asAgent } = setUp();
  // Runs in a process of its own because SIGKILL leaves no time for any clean-up, the guard's
  // included. With `-e` there is no script path, so the arguments begin at index 1.
  const killed = `
    const { guardSession } = await import('@velto/session-tools-core/runtime/session-guard');
    const [session, data] = process.argv.slice(1);
    await (await guardSession(session, data)).watch(async () => {
      (await import('node:fs')).mkdirSync(data + '/made/.git', { recursive: true });
      process.kill(process.pid, 'SIGKILL');
    });`;
  // Started in this folder so that the import of the package is resolved from here.
  spawnSync(process.execPath, ['--input-type=module', '-e', killed, session, data], { cwd: import.meta.dirname });
  expect(existsSync(join(data, 'made/.git'))).toBe(true);
  // Until the killed script is settled, the agent's git is kept even from `own`.
  expect(asAgent('git -C own status')).not.toBe(0);

  await settleKilledScript(session);

  expect(existsSync(join(data, 'made/.git'))).toBe(false);
  expect(asAgent('git -C own status')).toBe(0);
});
