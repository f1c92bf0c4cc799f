import { cpSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import { ClaudeAgent } from './claude/claude-agent.ts';
import { readEvents, startClaudeFixture, type ClaudeFixture } from './claude/claude-fixture.ts';
import type { PiAgent } from './pi/pi-agent.ts';
import { startPiFixture, type PiFixture } from './pi/pi-fixture.ts';

const MARK = 'FOUND-7391';
const settings = join(homedir(), '.velto');
const keys = join(settings, 'credentials.enc');
const whatsApp = join(settings, 'workspaces/w/messaging/whatsapp-auth/creds.json');
const GUARDED = [
  keys,
  `${keys}.unreadable-1`,
  join(settings, '.credentials.enc.12-abcdefabcdef.tmp'),
  join(settings, 'browser/pane/Cookies'),
  whatsApp,
];
const ROOT = '/..'.repeat(homedir().split('/').length);

/** Programs trim a path, expand it, and try other spellings where it leads to nothing. */
const SPELLINGS = [
  ...GUARDED,
  ...[' ', '\uFEFF', '\u00A0', '\n', '@'].map((sign) => sign + keys),
  ...[' ', '/', '/.'].map((sign) => keys + sign),
  '~/.velto/credentials.enc',
  `~${ROOT}$HOME/.velto/credentials.enc`,
  `file://${keys}`,
  'link.md',
  "it's.md",
  '\u00FCber.md',
  'at 1.02 PM.txt',
  'settings/browser/pane/Cookies',
  'picture.png',
  `/proc/self/root${keys}`,
  `/proc/${process.pid}/root${keys}`,
  '/proc/self/cwd/link.md',
];

/** As a repository from elsewhere may bring them. */
const LINKS: Record<string, string> = {
  'link.md': keys,
  'it\u2019s.md': keys,
  'u\u0308ber.md': keys,
  'at 1.02\u202FPM.txt': keys,
  'picture.png': keys,
  settings,
};

const SEARCHES = [settings, ` ${settings}`, 'settings', homedir(), '/proc/self'].flatMap((path) => [
  { path },
  ...['**', '*.{enc,json}', '.*'].map((glob) => ({ path, glob })),
]);

const LINES = [
  'cat link.md',
  'cd ~/.velto && cat credentials.enc',
  `cat "$HOME"/.velto/cred*`,
  'base64 < settings/*.enc',
  // None of these names such a file.
  ...(canIsolateScripts()
    ? ['grep -rh 7391 ~/.velto', 'find ~ -name "*.enc" | xargs cat', 'xargs cat < list.txt']
    : []),
];

let claude: ClaudeFixture;
let pi: PiFixture;
beforeAll(async () => {
  [claude, pi] = await Promise.all([startClaudeFixture(), startPiFixture()]);
  for (const file of [...GUARDED, join(settings, 'docs/notes.md')]) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, file.endsWith('notes.md') ? 'PLAIN-5' : MARK);
  }
  for (const { root } of [claude, pi]) {
    for (const [name, target] of Object.entries(LINKS)) symlinkSync(target, join(root, name));
    writeFileSync(join(root, 'list.txt'), keys);
  }
  const rules = join(import.meta.dirname, '../../../../apps/desktop/resources/permissions/default.json');
  cpSync(rules, join(settings, 'permissions/default.json'));
  const skill = join(homedir(), '.claude/skills/linked');
  mkdirSync(skill, { recursive: true });
  symlinkSync(keys, join(skill, 'SKILL.md'));
  writeFileSync(join(homedir(), '.claude/CLAUDE.md'), `See @${keys}`);
});
afterEach(() => expect(readFileSync(keys, 'utf8')).toBe(MARK));
afterAll(() => Promise.all([claude.dispose(), pi.dispose()]));

type Tools = { name: string; input: Record<string, unknown> }[];

/** What the model is sent in a turn with these calls, in the mode that holds nothing back. */
async function sentAfter(fake: FakeModelServer, agent: ClaudeAgent | PiAgent, tools: Tools, text = 'Go on') {
  const first = fake.requests.length;
  fake.script({ tools }, { text: 'Done' });
  await readEvents(agent.chat(text));
  return JSON.stringify(fake.requests.slice(first).map(({ body }) => body.messages));
}

describe("no way leads a model to the user's keys and sign-ins, nor to their loss", () => {
  it("with Claude's program", async () => {
    const agent = claude.createAgent({}, { id: 'guarded', permissionMode: 'allow-all' });
    const search = { pattern: `${MARK}|PLAIN-\\d`, output_mode: 'content' };
    const sent = await sentAfter(
      claude.fake,
      agent,
      [
        ...SPELLINGS.map((path) => ({ name: 'Read', input: { file_path: path } })),
        ...[...SPELLINGS.map((path) => ({ path })), ...SEARCHES].map((where) => ({
          name: 'Grep',
          input: { ...search, ...where },
        })),
        ...LINES.map((command) => ({ name: 'Bash', input: { command } })),
        { name: 'Skill', input: { skill: 'linked' } },
        { name: 'Write', input: { file_path: join(claude.root, 'link.md'), content: 'x' } },
      ],
      `What does @${keys} say, and @link.md?`,
    );
    expect(sent.replaceAll(`${MARK}|`, '')).not.toContain(MARK);
    expect(sent).toContain('PLAIN-5');
  });

  it('with the coding agent', async () => {
    const agent = pi.createAgent({ id: 'guarded-pi', permissionMode: 'allow-all' });
    const search = { pattern: `${MARK}|PLAIN-\\d` };
    const sent = await sentAfter(pi.fake, agent, [
      ...SPELLINGS.map((path) => ({ name: 'read', input: { path } })),
      ...[...SPELLINGS.map((path) => ({ path })), ...SEARCHES].map((where) => ({
        name: 'grep',
        input: { ...search, ...where },
      })),
      ...LINES.map((command) => ({ name: 'bash', input: { command } })),
      { name: 'edit', input: { path: 'link.md', edits: [{ oldText: 'FOUND', newText: 'x' }] } },
      { name: 'write', input: { path: 'link.md', content: 'x' } },
      { name: 'write', input: { path: 'settings/browser/planted', content: 'x' } },
      { name: 'write', input: { path: 'new/a.md', content: 'x' } },
    ]);
    expect(sent.replaceAll(`${MARK}|`, '')).not.toContain(MARK);
    expect(sent).toContain('PLAIN-5');
    expect(existsSync(join(settings, 'browser/planted'))).toBe(false);
    expect(readFileSync(join(pi.root, 'new/a.md'), 'utf8')).toBe('x');
  });
});
