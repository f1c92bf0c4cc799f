import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { discoverDiskSlashCommands } from './slash-commands.ts';

it('finds commands and skills above the folder, at home and in plugins', () => {
  const top = mkdtempSync(join(tmpdir(), 'velto-commands-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const put = (path: string, content = '') => {
    mkdirSync(dirname(join(top, path)), { recursive: true });
    writeFileSync(join(top, path), content);
  };
  const plugins = { 'lint@shop': 'no list', '@bare': [{}, { installPath: join(top, 'bare') }] };
  put('home/.claude/plugins/installed_plugins.json', JSON.stringify({ plugins }));
  put('home/.claude/plugins/marketplaces/shop/plugins/lint/commands/lint.md');
  for (const path of ['bare/commands/bare.md', 'home/.claude/commands/mine.md', 'sibling/.claude/commands/no.md'])
    put(path);
  for (const path of ['commands/git/pr/review.md', 'commands/notes.txt', 'skills/SKILL.md'])
    put(`repo/.claude/${path}`);
  for (const path of ['real/SKILL.md', 'empty/other.md']) put(`repo/.claude/skills/${path}`);
  symlinkSync(join(top, 'repo/.claude/commands'), join(top, 'repo/.claude/commands/loop'));
  symlinkSync(join(top, 'nowhere'), join(top, 'repo/.claude/commands/broken.md'));

  expect(
    discoverDiskSlashCommands([undefined, join(top, 'repo/src/deep'), join(top, 'repo')], join(top, 'home')),
  ).toEqual({
    slashCommands: ['git:pr:review', 'mine', 'lint', 'bare'],
    skills: ['real'],
  });
});
