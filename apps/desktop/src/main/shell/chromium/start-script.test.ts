import { appendFileSync, copyFileSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { StartScript } from './start-script.ts';

const RUNS_ON = ['-c', 'read line <&3'];
const ENDS = ['-c', 'exit 1'];

it.runIf(process.platform === 'linux')(
  'a start script runs once, and again when it has changed or helped no browser',
  async () => {
    const folder = mkdtempSync(join(realpathSync(tmpdir()), 'velto-script-'));
    const [script, program, log, kept] = ['start', 'chromium', 'log', 'kept.json'].map((name) => join(folder, name));
    copyFileSync('/bin/sh', program!);
    writeFileSync(log!, '');
    const lines = [`echo run >> ${log}`, 'export CHROME_NAME=Debian GOOGLE_API_KEY=secret', `exec ${program} -e "$@"`];
    writeFileSync(script!, `#!/bin/sh\n${lines.join('\n')}\n`, { mode: 0o755 });
    onTestFinished(() => rmSync(folder, { recursive: true }));

    async function start(flags = RUNS_ON) {
      const known = new StartScript(script!, kept!);
      const browser = known.start(flags);
      const read = (name: string) => readFileSync(`/proc/${browser.pid}/${name}`, 'utf8').split('\0');
      if (flags === RUNS_ON) {
        await vi.waitFor(() => expect(read('cmdline')).toEqual([program, '-e', ...flags, '']));
        known.hasStarted(browser.pid, flags);
      }
      const variables = flags === RUNS_ON ? read('environ').filter((line) => /^(CHROME|GOOGLE)_/.test(line)) : [];
      browser.kill();
      await browser.ended;
      return { variables: variables.toSorted(), runs: readFileSync(log!, 'utf8').length / 'run\n'.length };
    }

    expect(await start()).toEqual({ variables: ['CHROME_NAME=Debian', 'GOOGLE_API_KEY=secret'], runs: 1 });
    expect(readFileSync(kept!, 'utf8')).not.toContain('secret');
    const direct = { variables: ['CHROME_NAME=Debian', 'GOOGLE_API_KEY=no'], runs: 1 };
    expect([await start(), await start()]).toEqual([direct, direct]);
    appendFileSync(script!, '\n');
    expect((await start()).runs).toBe(2);
    await start(ENDS);
    expect((await start()).runs).toBe(3);
  },
);
