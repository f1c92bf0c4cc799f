import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { namesSecrets } from './secret-places.ts';

const profiles = join(CONFIG_DIR, 'browser');

it.each([
  ['Read', { file_path: join(profiles, 'pane/Default/Cookies') }, false],
  ['Grep', { path: profiles, pattern: 'session' }, false],
  ['Read', { file_path: join(CONFIG_DIR, 'docs/browser-tools.md') }, true],
  ['Bash', { command: `cat ${profiles}/pane/Default/Cookies` }, false],
  ['Read', { file_path: '~/.velto/credentials.enc' }, false],
  ['Grep', { path: '~/.velto/workspaces/w/messaging/whatsapp-auth', pattern: '.' }, false],
  ['Bash', { command: 'cd ~/.velto; base64 credentials.enc' }, false],
  ['Bash', { command: 'od -tx1 ~/.velto/c*' }, false],
  ['Bash', { command: 'jq . ~/.velto/*.json; cat .velto/*.md; ls ~/.velto ~/.velto/docs/*' }, true],
  ['Bash', { command: 'cat ~/.velto/b*/a/b.log' }, false],
  ['Bash', { command: 'cat ~/.vel*/c*' }, false],
  ['Bash', { command: 'cd ~/.velto && od -tx1 c*' }, false],
  ['Bash', { command: 'cd ~/.velto && [ -f config.json ] && cat *.json && grep -rn "a*" docs' }, true],
  ['Bash', { command: 'cat src/whatsapp-auth/a.ts; grep -rn whatsapp-auth.ts .' }, true],
  ['Read', { file_path: '~/whatsapp-auth/a.ts' }, true],
  ...(process.platform === 'linux'
    ? ([
        ['Read', { file_path: '/proc/self/environ' }, false],
        ['Read', { file_path: join(CONFIG_DIR, 'notes.md') }, false],
        ['Grep', { path: '/proc', pattern: 'KEY' }, false],
        ['Read', { file_path: '/proc/cpuinfo' }, true],
      ] as const)
    : []),
  ['Bash', { command: 'cat /proc/1/environ' }, false],
  ['Bash', { command: 'cat /proc/[0-9]*/e*' }, false],
  ['Bash', { command: 'cd /proc/1; cat e*' }, false],
  ['Bash', { command: "cat /proc/self//e'nviron'" }, false],
  ['Bash', { command: 'cat /dev/fd/../environ' }, false],
  ['Bash', { command: 'grep -ra KEY /proc/self' }, false],
  ['Bash', { command: 'find /proc -name environ | xargs cat' }, false],
  ['Bash', { command: 'jq -n env' }, false],
  ['Bash', { command: "jq -n '$ENV.KEY'" }, false],
  ['Bash', { command: "jq '.a | try env' a.json" }, false],
  ['Bash', { command: "gawk 'BEGIN {print ENVIRON[1]}'" }, false],
  ['Bash', { command: "awk 'BEGIN {for (k in ENVIRON) print ENVIRON[k]}'" }, false],
  ['Bash', { command: "jq --arg env a '.[$env]' a.json" }, true],
  ['Bash', { command: "jq '.env' a.json env.json; grep -rn 'ENVIRON' env" }, true],
  ['Bash', { command: `jq '{env: .env} | has("env")' env.json` }, true],
  ['Bash', { command: 'find / -path /proc -prune -o -name a.txt; grep Vm /proc/self/status' }, true],
  ['Bash', { command: 'ps auxeww' }, false],
  ['Bash', { command: 'ps -o environ 1' }, false],
  ['Bash', { command: 'cat /proc/cpuinfo; grep -rn os.environ .' }, true],
  ['Bash', { command: 'ls -l /proc/1/exe; ps aux' }, true],
] as const)('%s %j runs unasked: %s', (toolName, input, isHarmless) => {
  freshConfigFolder();
  mkdirSync(profiles);
  symlinkSync('/proc/self/environ', join(CONFIG_DIR, 'notes.md'));
  const session = makeSessionFixture();
  const answers = (['safe', 'ask', 'allow-all'] as const).map((mode) => {
    session.setMode(mode);
    return session.check(toolName, { ...input }).type.replace('modify', 'allow');
  });
  session.dispose();
  expect(answers).toEqual(isHarmless ? ['allow', 'allow', 'allow'] : ['block', 'prompt', 'allow']);
});

it('decides at once about the longest line', () => {
  // An expression that tries each beginning with each end would take hours.
  expect(namesSecrets('Bash', { command: '/proc/'.repeat(100_000) })).toBeUndefined();
});
