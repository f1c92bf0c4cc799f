/*
 * Builds a throwaway config folder on disk, points CLAUDE_CONFIG_DIR at it and checks the whole
 * result of discoverDiskSlashCommands, order included.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { discoverDiskSlashCommands } from './slash-commands.ts';

it("finds commands and skills in the agent program's folder and in plugins", () => {
  const top = mkdtempSync(join(tmpdir(), 'velto-commands-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const put = (path: string, content = '') => {
    mkdirSync(dirname(join(top, path)), { recursive: true });
    writeFileSync(join(top, path), content);
  };
  const plugins = { 'lint@shop': 'no list', '@bare': [{}, { installPath: join(top, 'bare') }] };
  put('home/.claude/plugins/installed_plugins.json', JSON.stringify({ plugins }));
  put('home/.claude/plugins/marketplaces/shop/plugins/lint/commands/lint.md');
  for (const path of ['bare/commands/bare.md', 'home/.claude/commands/mine.md']) put(path);
  // Neither notes.txt nor a SKILL.md lying directly in the skills folder may yield a name.
  for (const path of ['commands/git/pr/review.md', 'commands/notes.txt', 'skills/SKILL.md'])
    put(`home/.claude/${path}`);
  for (const path of ['real/SKILL.md', 'empty/other.md']) put(`home/.claude/skills/${path}`);
  // The first link would recurse for ever; the second makes statSync throw, which may cost only
  // that entry.
  symlinkSync(join(top, 'home/.claude/commands'), join(top, 'home/.claude/commands/loop'));
  symlinkSync(join(top, 'nowhere'), join(top, 'home/.claude/commands/broken.md'));

  vi.stubEnv('CLAUDE_CONFIG_DIR', join(top, 'home/.claude'));
  expect(discoverDiskSlashCommands()).toEqual({
    slashCommands: ['git:pr:review', 'mine', 'lint', 'bare'],
    skills: ['real'],
  });
});
