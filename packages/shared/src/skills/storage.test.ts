import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getPassedOverFiles } from '../utils/disk/passed-over-files.ts';
import {
  createSkill,
  deleteSkill,
  GLOBAL_AGENT_SKILLS_DIR,
  invalidateSkillsCache,
  listSkillSlugs,
  loadAllSkills,
  loadSkill,
  loadSkillBySlug,
  parseSkillFile,
  renameSkill,
} from './storage.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-skills-'));
});
afterEach(() => {
  invalidateSkillsCache();
  for (const folder of [root, GLOBAL_AGENT_SKILLS_DIR]) rmSync(folder, { recursive: true, force: true });
});

function write(folder: string, slug: string, header: string, body = '') {
  mkdirSync(join(folder, slug), { recursive: true });
  writeFileSync(join(folder, slug, 'SKILL.md'), `---\n${header}\n---\n${body}`);
}

test('a later tier replaces a skill in its place', () => {
  const project = join(root, 'project');
  write(GLOBAL_AGENT_SKILLS_DIR, 'a', 'name: Global A\ndescription: x');
  write(GLOBAL_AGENT_SKILLS_DIR, 'b', 'name: Global B\ndescription: x');
  write(join(root, 'skills'), 'a', 'name: Workspace A\ndescription: x');
  write(join(root, 'skills'), 'c', 'name: C\ndescription: x');
  write(join(root, 'skills'), 'incomplete', 'name: No description');
  write(join(root, 'skills'), '.tmp-c-1234', 'name: Import that was cut off\ndescription: x');
  write(join(project, '.agents', 'skills'), 'a', 'name: Project A\ndescription: x');
  const names = (projectRoot?: string) => loadAllSkills(root, projectRoot).map(({ metadata }) => metadata.name);
  expect(names()).toEqual(['Workspace A', 'Global B', 'C']);
  expect(names(project)).toEqual(['Project A', 'Global B', 'C']);
  expect([loadSkillBySlug(root, 'a')!.source, loadSkillBySlug(root, 'b', project)!.source]).toEqual([
    'workspace',
    'global',
  ]);
  expect(loadAllSkills(root)).toBe(loadAllSkills(root));
});

test('a skill that is written, mended or deleted outside the workspace counts at once', () => {
  const project = join(root, 'project');
  const names = () => loadAllSkills(root, project).map(({ metadata }) => metadata.name);
  expect(names()).toEqual([]);
  for (const folder of [GLOBAL_AGENT_SKILLS_DIR, join(project, '.agents', 'skills')]) {
    write(folder, 'new', 'name: New');
    expect(names()).toEqual([]);
    write(folder, 'new', 'name: New\ndescription: x');
    expect(names()).toEqual(['New']);
    rmSync(join(folder, 'new'), { recursive: true });
    expect(names()).toEqual([]);
  }
});

test('a skill of the user that cannot be read is told of, since it is missing from the list', () => {
  const project = join(root, 'project');
  const folders = [join(root, 'skills'), join(project, '.agents', 'skills')];
  for (const folder of folders) write(folder, 'a', 'name: A\ndescription: Use when: asked');
  expect(loadAllSkills(root, project)).toEqual([]);
  const told = () => getPassedOverFiles().filter((path) => path.startsWith(root));
  expect(told()).toEqual([join(root, 'skills', 'a', 'SKILL.md')]);
  write(folders[0]!, 'a', 'name: A\ndescription: Corrected');
  expect(told()).toEqual([]);
});

test('a project brings no icon of another machine', () => {
  const project = join(root, 'project');
  write(join(project, '.agents', 'skills'), 'a', 'name: A\ndescription: x\nicon: https://a.example/icon.svg');
  expect(loadSkillBySlug(root, 'a', project)!.metadata).toEqual({ name: 'A', description: 'x' });
});

test.each([
  ['requiredSources: " linear "', { requiredSources: ['linear'] }],
  ['requiredSources: [a, " ", a, b, 7]', { requiredSources: ['a', 'b'] }],
  ['requiredSources: []', {}],
  ['icon: ./icon.svg', {}],
  ['icon: 🧪\nglobs: ["*.ts"]\nunknown: 1', { icon: '🧪', globs: ['*.ts'] }],
])('header %j', (header, expected) => {
  const text = `---\r\nname: N\r\ndescription: D\r\n${header}\r\n---\r\nBody\n---\n`;
  expect(parseSkillFile(text)).toEqual({ metadata: { name: 'N', description: 'D', ...expected }, body: 'Body\n---\n' });
});

test.each([
  '',
  'no header',
  '---\nname: [\n---\n',
  '---\nname: A\n---\n',
  '---\n---\nx',
  '--- js\nprocess.exit()\n---\n',
])('no skill: %j', (text) => expect(parseSkillFile(text)).toBeNull());

test('skills are created, renamed and deleted in the workspace only', async () => {
  const metadata = { name: 'Write: "well"', description: 'Line one\nline two', globs: ['*.md'] };
  const first = await createSkill(root, 'write', metadata, '# How\n');
  expect(first).toMatchObject({ slug: 'write', metadata, content: '# How\n' });
  expect((await createSkill(root, 'write', metadata))!.slug).toBe('write-2');
  expect(loadAllSkills(root)).toHaveLength(2);

  const file = join(root, 'skills', 'write', 'SKILL.md');
  writeFileSync(file, readFileSync(file, 'utf8').replace('globs:', '# my own note\nextra: 1\nglobs:'));
  // What is read and saved in one step is saved over no change of others.
  await Promise.resolve();
  renameSkill(root, 'write', ' New name ');
  expect(loadSkill(root, 'write')).toMatchObject({ metadata: { ...metadata, name: 'New name' }, content: '# How\n' });
  expect(readFileSync(file, 'utf8')).toContain('# my own note\nextra: 1\n');
  expect(() => renameSkill(root, 'gone', 'x')).toThrow('Skill not found: gone');

  expect([await deleteSkill(root, 'write-2'), await deleteSkill(root, 'write-2')]).toEqual([true, false]);
  expect(loadAllSkills(root).map(({ slug }) => slug)).toEqual(['write']);
  const away = join(root, 'away');
  await expect(deleteSkill(away, 'write')).rejects.toThrow(`${join(away, 'skills', 'write')} could not be deleted`);
  for (const slug of ['..', '.', '', 'a/b']) expect(await deleteSkill(root, slug)).toBe(false);
  await expect(createSkill(root, '../x', metadata)).rejects.toThrow('Invalid skill slug');
  expect([existsSync(root), listSkillSlugs(root)]).toEqual([true, ['write']]);
});
