/*
 * Compares whole results of the parser and the text replacers, so spacing, order and brackets
 * count as much as the names.
 */
import { expect, it } from 'vitest';
import { parseMentions, resolveFileMentions, resolveSkillMentions, stripAllMentions } from './index.ts';

it('finds what a message names, each once', () => {
  const text =
    '[skill:commit] [skill:My Workspace:commit] [skill:my.workspace:gone] [source:github] [source:none] [file:a/b.md] [folder:src/]';
  // "My Workspace:commit" loses its qualifier and falls together with the bare "commit". The slug
  // "gone" is unknown and gets reported, while the unknown source "none" is just dropped.
  expect(parseMentions(text, ['commit'], ['github'])).toEqual({
    skills: ['commit'],
    invalidSkills: ['gone'],
    sources: ['github'],
    files: ['a/b.md'],
    folders: ['src/'],
  });
});

// Absolute paths stay as they are, relative ones go behind "/repo". The Windows path has no "/" to
// cut at, so all of it serves as the name.
it.each([
  ['[file:docs/todo.md]', '[Mentioned file: todo.md (at /repo/docs/todo.md)]'],
  ['[file:app/[[...all]]/[id].tsx], [x]', '[Mentioned file: [id].tsx (at /repo/app/[[...all]]/[id].tsx)], [x]'],
  ['[file:a[1.md] and b', '[Mentioned file: a[1.md (at /repo/a[1.md)] and b'],
  ['[file:~/notes.md]', '[Mentioned file: notes.md (at ~/notes.md)]'],
  ['[file:C:\\x\\a.txt]', '[Mentioned file: C:\\x\\a.txt (at C:\\x\\a.txt)]'],
  ['[folder:src/]', '[Mentioned folder: src/ (at /repo/src/)]'],
])('says where %s lies', (text, expected) => {
  expect(resolveFileMentions(text, '/repo')).toBe(expected);
});

it('writes skills by name, and all as bare slugs', () => {
  expect(resolveSkillMentions('in [skill:w:review-pr]', new Map([['review-pr', 'Review PR']]))).toBe(
    'in [Mentioned skill: Review PR (slug: review-pr)]',
  );
  expect(stripAllMentions('[skill:My Workspace:commit] do [source:github]')).toBe('commit do github');
});
