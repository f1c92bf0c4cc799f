/*
 * Runs the project storage against real temporary folders, one fresh root for each test. Several
 * tests write files by hand or copy folders, because the storage must cope with what people,
 * agents and other windows leave there. The assertions mostly read back through the loading
 * functions, where stored values are repaired, and turn to the raw files where the stored form
 * itself matters.
 */
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  createProject,
  deleteProject,
  deleteProjectAsset,
  getProjectMemoryPath,
  getProjectPath,
  listProjectAssets,
  loadProject,
  loadProjectById,
  loadProjectMemory,
  loadWorkspaceProjects,
  sanitizeAssetFilename,
  updateProject,
  uploadProjectAsset,
} from './storage.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-projects-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('projects are created, changed and deleted', () => {
  const workingDirectory = join(homedir(), 'app');
  const { slug, id } = createProject(root, { name: 'My Project', workingDirectory });
  // `my project!` also comes down to `my-project`, which is taken, hence the number. `?!` has no
  // usable letter and falls back to `project`.
  expect([slug, createProject(root, { name: 'my project!' }).slug, createProject(root, { name: '?!' }).slug]).toEqual([
    'my-project',
    'my-project-2',
    'project',
  ]);
  expect(id).toMatch(/^proj_[0-9a-f]{8}$/);
  // Read raw, as loading turns the stored `~` back into the full path.
  expect(readFileSync(join(getProjectPath(root, slug), 'config.json'), 'utf8')).toContain(
    '"workingDirectory": "~/app"',
  );

  const columns = [{ id: 'c', name: 'Later' }];
  // Tries to change `id`, `slug` and `createdAt` too; `updateProject` puts the old ones back over
  // the patch.
  const patch = { id: 'x', slug: 'x', createdAt: 0, name: 'New', folderId: null, kanbanColumns: columns };
  updateProject(root, slug, patch);
  expect(loadProjectById(root, id)).toMatchObject({
    config: { id, slug, name: 'New', folderId: null, kanbanColumns: columns, workingDirectory },
    workspaceId: basename(root),
  });
  expect(() => updateProject(root, 'gone', {})).toThrow('Project not found: gone');

  deleteProject(root, slug);
  expect(() => deleteProject(root, '..')).toThrow('Invalid project slug');
  // A config that can't be parsed costs only its own project; the others must still be listed.
  writeFileSync(join(getProjectPath(root, 'project'), 'config.json'), '{');
  expect(loadWorkspaceProjects(root).map(({ config }) => config.slug)).toEqual(['my-project-2']);
  expect(loadProject(root, '..')).toBeNull();
});

test('what else lies in its folder outlives a project, and a new one of that name goes elsewhere', async () => {
  const { slug } = createProject(root, { name: 'Garden' });
  await uploadProjectAsset(root, slug, { filename: 'a.txt', text: 'x' });
  writeFileSync(getProjectMemoryPath(root, slug), 'Remember');
  writeFileSync(join(getProjectPath(root, slug), 'beds.md'), 'Beds');
  deleteProject(root, slug);
  // The config, the assets and the memory go with the project; a file that the storage didn't make
  // stays.
  expect(readdirSync(getProjectPath(root, slug))).toEqual(['beds.md']);
  expect(loadWorkspaceProjects(root)).toEqual([]);
  // The folder left behind still occupies `garden`, so the new project can't inherit `beds.md`.
  expect(createProject(root, { name: 'Garden' }).slug).toBe('garden-2');
  // Windows knows a device by this name.
  expect(createProject(root, { name: 'Aux' }).slug).toBe('aux-2');
});

test('a colour that would load something is none', () => {
  const { slug } = createProject(root, { name: 'Painted', colorTheme: 'url(https://host.example/?secret)' });
  const columns = ['#fff', 'url(//host.example)'].map((color) => ({ id: color, name: 'Later', color }));
  updateProject(root, slug, { kanbanColumns: columns });
  // Unsound colours are dropped on reading, so this has to load the project rather than use what
  // the calls above returned.
  const { colorTheme, kanbanColumns = [] } = loadProject(root, slug)!.config;
  // Only the colour goes: the second column itself is kept.
  expect([colorTheme, ...kanbanColumns.map(({ color }) => color)]).toEqual([undefined, '#fff', undefined]);
});

test('a column that another window has added stays when one is renamed', () => {
  const { slug } = createProject(root, { name: 'Shared' });
  const [later, now, added] = ['later', 'now', 'added'].map((id) => ({ id, name: id }));
  updateProject(root, slug, { kanbanColumns: [later!, now!, added!] });
  const kanbanColumns = [{ ...later!, name: 'Soon' }, now!];
  // The last argument is what the renaming window had seen. `added` is absent from it and from the
  // new list alike, so it counts as somebody else's addition and not as a deletion.
  const changed = updateProject(root, slug, { kanbanColumns }, { kanbanColumns: [later!, now!] });
  expect(changed.kanbanColumns?.map(({ name }) => name)).toEqual(['Soon', 'now', 'added']);
});

test('what somebody wrote in another shape reads as texts and columns', () => {
  const { slug } = createProject(root, { name: 'By hand' });
  const stored = {
    description: ['Fast', 'small'],
    details: 7,
    workingDirectory: {},
    kanbanColumns: ['Later', { id: 'now', name: {} }, null],
  };
  writeFileSync(join(getProjectPath(root, slug), 'config.json'), JSON.stringify(stored));
  // Without a stored id or name the slug serves for both. A column that is a bare text becomes its
  // own id and name, and the null at index 2 gets `column-3`. The unusable working directory loads
  // as undefined, which `toEqual` ignores.
  expect(loadProject(root, slug)!.config).toEqual({
    id: slug,
    slug,
    name: slug,
    description: '["Fast","small"]',
    details: '7',
    kanbanColumns: [
      { id: 'Later', name: 'Later' },
      { id: 'now', name: '' },
      { id: 'column-3', name: '' },
    ],
  });
});

test('a copied folder is a project of its own', () => {
  const { slug } = createProject(root, { name: 'Original' });
  cpSync(getProjectPath(root, slug), getProjectPath(root, 'copy'), { recursive: true });
  // The copied config still holds the slug `original`; loading puts the folder's name over it, or
  // this change would land in the original.
  updateProject(root, loadProject(root, 'copy')!.config.slug, { name: 'Copy' });
  expect(loadWorkspaceProjects(root).map(({ config }) => [config.slug, config.name])).toEqual([
    ['copy', 'Copy'],
    ['original', 'Original'],
  ]);
});

test('a long memory is cut, an empty one is none', () => {
  const { slug } = createProject(root, { name: 'P' });
  const remember = (text: string) => {
    writeFileSync(getProjectMemoryPath(root, slug), text);
    return loadProjectMemory(root, slug);
  };
  expect(loadProjectMemory(root, slug)).toBeNull();
  expect(remember(' \n ')).toBeNull();
  // 800 times five characters, below the cap, so even the trailing space survives.
  expect(remember('word '.repeat(800))).toHaveLength(4000);
  const cut = remember('word '.repeat(8000))!;
  expect(cut).toMatch(/word\n\n…\[MEMORY\.md truncated at 5000-token cap — keep it shorter\]$/);
  // Of 40,000 characters, the cut text with its marker must come close to 20,000, four for each of
  // the 5000 tokens, without going over.
  expect(cut.length).toBeGreaterThan(19_800);
  expect(cut.length).toBeLessThanOrEqual(20_000);
});

test('assets get names of their own, and only assets are deleted', async () => {
  const { slug } = createProject(root, { name: 'P' });
  const upload = async (filename: string, text = 'x') =>
    (await uploadProjectAsset(root, slug, { filename, text })).filename;
  // All four start before any has finished, so this also checks that each name is claimed at once,
  // in the order of the calls.
  expect(
    await Promise.all([upload('../notes.txt'), upload('notes.txt'), upload('a.tar.gz'), upload('a.tar.gz')]),
  ).toEqual(['notes.txt', 'notes-2.txt', 'a.tar.gz', 'a.tar-2.gz']);
  const copied = await uploadProjectAsset(root, slug, {
    filename: 'copy.png',
    sourcePath: join(getProjectPath(root, slug), 'config.json'),
  });
  // The content is JSON; the type goes by the file name alone.
  expect(copied).toMatchObject({ mimeType: 'image/png' });
  await expect(uploadProjectAsset(root, slug, { filename: 'x' })).rejects.toThrow('requires one of');
  await expect(uploadProjectAsset(root, slug, { filename: 'x', sourcePath: '/none' })).rejects.toThrow(
    'does not exist: /none',
  );
  await expect(uploadProjectAsset(root, 'gone', { filename: 'x', text: '' })).rejects.toThrow(
    'Project not found: gone',
  );

  // One second after the epoch makes this the oldest asset, and the list is newest first.
  utimesSync(copied.absolutePath, 1, 1);
  expect(listProjectAssets(root, slug).at(-1)!.filename).toBe('copy.png');
  deleteProjectAsset(root, slug, 'copy.png');
  deleteProjectAsset(root, slug, 'copy.png');
  // The four parallel uploads remain, which also shows that the failed uploads of `x` left no
  // empty file behind.
  expect(listProjectAssets(root, slug)).toHaveLength(4);
  for (const name of ['../config.json', '..', 'a\\b']) {
    expect(() => deleteProjectAsset(root, slug, name)).toThrow('outside assets directory');
  }
  expect(existsSync(join(getProjectPath(root, slug), 'config.json'))).toBe(true);
});

// The last case shows the limit in bytes: `é` takes two in UTF-8, so 98 of them and the four of
// `.png` make exactly 200.
test.each([
  ['C:\\temp\\plan?.pdf', 'plan_.pdf'],
  ['..', 'asset'],
  ['Con.txt', '_Con.txt'],
  ['', 'asset'],
  ['/etc/', 'asset'],
  [`${'é'.repeat(300)}.png`, `${'é'.repeat(98)}.png`],
])('the name %.20j becomes %.20j', (wished, name) => expect(sanitizeAssetFilename(wished)).toBe(name));
