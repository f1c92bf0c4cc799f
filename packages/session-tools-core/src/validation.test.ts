/*
 * Pins down, in tables of cases, which fixes are suggested for a slug and at which paths the skill
 * and source checks report errors.
 */
import { expect, it } from 'vitest';
import { validateSkillContent, validateSlug, validateSourceConfigBasic } from './validation.ts';

it.each([
  ['a--b', undefined],
  ['My Skill!', "Suggested: 'my-skill'"],
  ['---', "Suggested: 'valid-slug-name'"],
])('judges the slug %s', (slug, suggestion) => {
  // An undefined suggestion also fits a slug without errors, so the first row does not tell the
  // two apart.
  expect(validateSlug(slug).errors[0]?.suggestion).toBe(suggestion);
});

it.each([
  ['Only text', ['name', 'description']],
  ['---\nname: a\ndescription: b\nglobs: [x, 1]\n---\n', ['globs.1', 'content']],
  ['---\nname: [\n---\nText', ['frontmatter']],
  ['---\n- list\n---\nText', ['SKILL.md']],
])('finds the faults of the skill %j', (content, paths) => {
  // The order of the paths counts too. "globs.1" is the second entry, which YAML reads as a
  // number.
  expect(validateSkillContent(content, 'skill').errors.map(({ path }) => path)).toEqual(paths);
});

it.each([
  [null, ['config']],
  [{ slug: 'A', type: 'ftp' }, ['name', 'type', 'slug']],
  [{ slug: 'a', name: null, type: 'api' }, []],
])('finds the faults of the source %j', (config, paths) => {
  expect(validateSourceConfigBasic(config).errors.map(({ path }) => path)).toEqual(paths);
});
