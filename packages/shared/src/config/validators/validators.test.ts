/*
 * Exercises the validators on files and on plain text, and compares their findings mostly as short
 * strings. `folder` is the config folder of the current test and `root` a workspace path inside
 * it, both set before each test. `write` puts files below `folder`, and `summary` flattens a
 * result into lines. Many expectations fix the order of the findings as well, so moving a check
 * inside a validator can break them.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it } from 'vitest';
import { getDefaultLabelConfig } from '../../labels/defaults.ts';
import { getDefaultStatusConfig } from '../../statuses/defaults.ts';
import { createWorkspaceAtPath } from '../../workspaces/create.ts';
import { ensureFirstWorkspace } from '../first-run.ts';
import type { ValidationResult } from '../validation-result.ts';
import { validateAll, validateConfigFileContent } from './all.ts';
import { validateConfig, validatePreferences } from './app-config.ts';
import { detectAppConfigFileType, detectConfigFileType } from './detection.ts';
import { formatValidationResult } from './format.ts';
import { MAX_LABEL_DEPTH, validateLabelsContent } from './labels.ts';
import { validateAllPermissions, validatePermissionsContent } from './permissions.ts';
import { validateSkill, validateSkillContent } from './skills.ts';
import { validateSource } from './sources.ts';
import { validateStatusesContent } from './statuses.ts';
import { validateToolIcons } from './tool-icons.ts';

let folder: string;
let root: string;
// Runs for each row of an `it.each` too. `root` is only a path at this point: a test has to create
// the workspace or write below it.
beforeEach(() => {
  folder = freshConfigFolder();
  root = join(folder, 'workspaces', 'notes');
});

function write(path: string, content: unknown): void {
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  // A string is written as it is, which is how broken JSON and Markdown get to the disk; other
  // values are serialized.
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

/** "error path: message", in the order in which they are reported. */
const summary = ({ errors, warnings }: ValidationResult) =>
  [...errors, ...warnings].map((issue) => `${issue.severity} ${issue.path}: ${issue.message}`);

it('accepts everything that the application itself writes', () => {
  const { rootPath } = ensureFirstWorkspace()!;
  const result = validateAll(rootPath, rootPath);
  // Only errors are ruled out for the new workspace, so warnings may occur. The default statuses
  // must not even warn, and the default labels need only be valid.
  expect(result.errors).toEqual([]);
  expect(validateStatusesContent(JSON.stringify(getDefaultStatusConfig())).warnings).toEqual([]);
  expect(validateLabelsContent(JSON.stringify(getDefaultLabelConfig()))).toMatchObject({ valid: true });
});

describe('config.json', () => {
  // The default `authType` fits the provider, so a case gets the combination warning only by
  // passing another one, such as `none`.
  const connection = (slug: string, authType = 'api_key') => ({ slug, providerType: 'anthropic', authType });
  const workspace = { id: 'a', name: 'A', rootPath: '~/a' };

  // Each row is a config and its findings. The first two show when a dangling reference is let
  // through: an unknown active workspace while `workspaces` is empty, and an unknown default
  // connection while `llmConnections` is absent. An empty `llmConnections` is different, as the
  // last row shows. In the fourth row the duplicate is reported at index 2, its second occurrence.
  it.each([
    [{ workspaces: [], activeWorkspaceId: 'x' }, []],
    [{ workspaces: [], defaultLlmConnection: 'gone' }, []],
    [
      { workspaces: [workspace], activeWorkspaceId: 'x' },
      ["error activeWorkspaceId: Active workspace ID 'x' does not exist in workspaces array"],
    ],
    [
      { workspaces: [], llmConnections: [connection('a', 'none'), connection('b'), connection('a')] },
      [
        "error llmConnections[2].slug: Duplicate connection slug 'a'",
        "warning llmConnections[0]: Invalid provider/auth combination: providerType='anthropic' with authType='none'",
      ],
    ],
    [
      { workspaces: [], llmConnections: [], defaultLlmConnection: 'gone' },
      ["warning defaultLlmConnection: Default LLM connection 'gone' does not exist in llmConnections array"],
    ],
  ])('%j', (config, expected) => {
    write('config.json', config);
    expect(summary(validateConfig())).toEqual(expected);
  });

  it('names the place of a wrong type, and reports a typo once', () => {
    write('config.json', { workspaces: [], llmConnections: [{ slug: 'a', providerType: 'pi', authType: 'key' }] });
    // A wrong type is reported with dots, as `llmConnections.0.authType`, whereas the duplicate
    // above has brackets.
    expect(validateConfig().errors.map(({ path }) => path)).toEqual(['llmConnections.0.authType']);
    write('config.json', '{"workspaces": [');
    // Text that breaks off gives a single finding with an empty path, and nothing about missing
    // fields follows it.
    expect(summary(validateConfig())).toEqual([expect.stringMatching(/^error : Invalid JSON: /)]);
  });
});

it('misses no preferences, but recommends two of them', () => {
  // Nothing has been written yet, so the file itself is missing. An empty object then replaces
  // that warning with one for each unset field.
  expect(summary(validatePreferences())).toEqual(['warning : Preferences file does not exist (using defaults)']);
  write('preferences.json', {});
  expect(summary(validatePreferences())).toEqual([
    'warning name: User name is not set',
    'warning timezone: Timezone is not set',
  ]);
});

it('checks tool icons with their files', () => {
  const tool = (id: string, icon: string, commands: string[]) => ({ id, displayName: id, icon, commands });
  write('tool-icons/git.svg', '<svg/>');
  // The first tool has its file but lists its command twice; the second repeats the ID and names
  // an icon with neither extension nor file. Each flaw gives one finding, and the last comes from
  // the look at the disk.
  write('tool-icons/tool-icons.json', { tools: [tool('git', 'git.svg', ['git', 'git']), tool('git', 'plain', [])] });
  expect(summary(validateToolIcons())).toEqual([
    "error tools[id=git]: Duplicate tool ID 'git'",
    "warning tools[id=git].commands: Command 'git' is also mapped by tool 'git'",
    "warning tools[id=git].icon: Icon 'plain' has unrecognized extension ''",
    "warning tools[id=git].icon: Icon file 'plain' not found in tool-icons directory",
  ]);
});

describe('statuses', () => {
  // Fixed by default, so that a flag warning appears only where a case turns the flag off.
  const status = (id: string, category = 'open') => ({ id, label: id, category, isFixed: true });
  const check = (statuses: object[], defaultStatusId = 'todo') =>
    summary(validateStatusesContent(JSON.stringify({ version: 1, statuses, defaultStatusId })));

  it('needs the fixed ones, each once', () => {
    expect(check([status('done', 'closed'), status('cancelled', 'closed')])).toEqual([
      "error statuses: Required fixed status 'todo' is missing",
      "error defaultStatusId: Default status 'todo' does not exist in statuses array",
      'error statuses: No status with category "open" - sessions will not appear in inbox',
    ]);
    const loose = { ...status('done'), isFixed: false };
    // `loose` stands in the list twice: the duplicate is an error once, but the flag is warned
    // about at both places. All four entries keep the default category `open`, so a closed one is
    // missing.
    expect(check([status('todo'), loose, loose, status('cancelled')])).toEqual([
      "error statuses[id=done]: Duplicate status ID 'done'",
      "warning statuses[id=done].isFixed: Status 'done' should have isFixed: true",
      "warning statuses[id=done].isFixed: Status 'done' should have isFixed: true",
      'warning statuses: No status with category "closed" - sessions cannot be archived',
    ]);
  });
});

describe('labels', () => {
  const check = (labels: object[]) => summary(validateLabelsContent(JSON.stringify({ version: 1, labels })));
  // Builds a chain of labels, each with one child except the innermost. The number in the ID falls
  // by one per level, from `l5` to `l1` for five levels, so no duplicate disturbs the depth test.
  const nest = (levels: number): object => ({
    id: `l${levels}`,
    name: 'x',
    ...(levels > 1 && { children: [nest(levels - 1)] }),
  });

  it('have ids that are unique in the whole tree', () => {
    // The same leaf hangs under two parents, which shows that IDs are compared across branches and
    // not just among siblings.
    const leaf = { id: 'x', name: 'X' };
    const tree = [
      { id: 'a', name: 'A', children: [leaf] },
      { id: 'b', name: 'B', children: [leaf] },
    ];
    expect(check(tree)).toEqual([
      "error labels[1].children[0].id: Duplicate label ID 'x' — IDs must be globally unique across the tree",
    ]);
  });

  it('have a depth limit', () => {
    // The limit itself is allowed. Three levels more still give one error, because the check
    // doesn't go below the first list that is too deep.
    expect(check([nest(MAX_LABEL_DEPTH)])).toEqual([]);
    expect(check([nest(MAX_LABEL_DEPTH + 3)])).toHaveLength(1);
  });

  it('have rules that can be applied', () => {
    // In order: no pattern, one that doesn't compile, one with a repetition inside a repetition,
    // and one that is accepted with a warning. The first is reported at the rule, the others at
    // its `.pattern`.
    const rules = ['', '(', '(a+)+', 'plain'].map((pattern) => ({ pattern }));
    expect(check([{ id: 'a', name: 'A', autoRules: rules }])).toEqual([
      'error labels[0].autoRules[0]: Auto-label rule must have a "pattern" field',
      expect.stringMatching(/^error labels\[0\]\.autoRules\[1\]\.pattern: Invalid regex pattern/),
      expect.stringMatching(/^error labels\[0\]\.autoRules\[2\]\.pattern: .*ReDoS/),
      expect.stringMatching(/^warning labels\[0\]\.autoRules\[3\]\.pattern: /),
    ]);
  });

  it('nested beyond all reason are a finding, not a crash', () => {
    const levels = 20_000;
    // Put together as text because `nest` and `JSON.stringify` recurse themselves and could
    // exhaust the stack before the validator is reached.
    const text = `{"labels":[${'{"id":"a","name":"a","children":['.repeat(levels)}${']}'.repeat(levels)}]}`;
    // Just the verdict is checked, so the test doesn't depend on which finding reports the
    // nesting.
    expect(validateLabelsContent(text).valid).toBe(false);
  });
});

describe('skills', () => {
  const good = '---\nname: A\ndescription: b\n---\nDo it.\n';

  // Each row has a slug, a text and the errors as `path → suggestion`. `My Skill` comes twice:
  // with good front matter its slug is reported, with broken YAML only the front matter is. Schema
  // errors have no suggestion, hence `undefined`. The last row joins an empty name with a blank
  // body and expects both errors.
  it.each([
    ['release-notes', good, []],
    ['-abc', good, []],
    ['My Skill', good, ["slug → Rename folder to 'my-skill'"]],
    ['___', good, ["slug → Rename folder to 'valid-slug-name'"]],
    ['My Skill', '---\nname: [\n---\nx', ['frontmatter → See ~/.velto/docs/skills.md for SKILL.md format reference']],
    ['a', 'Only a text', ['name → undefined', 'description → undefined']],
    ['a', '---\nname: ""\ndescription: b\n---\n\n', ['name → undefined', expect.stringMatching(/^content → /)]],
  ])('%s with %j', (slug, text, expected) => {
    const { errors } = validateSkillContent(text, slug);
    expect(errors.map(({ path, suggestion }) => `${path} → ${suggestion}`)).toEqual(expected);
  });

  it('are asked for an icon', () => {
    write('workspaces/notes/skills/a/SKILL.md', good);
    expect(summary(validateSkill(root, 'a'))).toEqual(['warning icon: No icon found']);
    // The content is empty on purpose: the file's existence alone makes the warning go away.
    write('workspaces/notes/skills/a/icon.png', '');
    expect(summary(validateSkill(root, 'a'))).toEqual([]);
  });
});

it('checks a source with its guide', () => {
  const path = 'workspaces/notes/sources/linear/config.json';
  const source = { slug: 'linear', name: 'Linear', type: 'mcp', mcp: { transport: 'http', url: 'https://a.example' } };
  // The three states build on each other: no folder, a good config without a guide, then a `type`
  // that the schema refuses. The guide warning stays in the last one because the JSON could still
  // be parsed.
  expect(summary(validateSource(root, 'linear'))).toEqual(["error : Source folder 'linear' does not exist"]);
  write(path, source);
  const guideWarning = 'warning : guide.md not found (recommended for usage guidelines)';
  expect(summary(validateSource(root, 'linear'))).toEqual([guideWarning]);
  write(path, { ...source, type: 'rest' });
  expect(summary(validateSource(root, 'linear'))).toEqual([expect.stringMatching(/^error type: /), guideWarning]);
});

it('checks the permissions of all three levels', () => {
  // Has to come first: the `mkdirSync` calls below aren't recursive and would throw without an
  // existing `sources` folder.
  createWorkspaceAtPath(root, 'Notes');
  for (const slug of ['a', 'b']) {
    mkdirSync(join(root, 'sources', slug));
    writeFileSync(join(root, 'sources', slug, 'config.json'), '{ "type": "api" }');
  }
  // Four files are looked at, the default, the workspace's and one for each source, and the
  // warnings leave the result valid.
  expect(validateAllPermissions(root)).toMatchObject({ valid: true, warnings: { length: 4 } });
  // An entry may be a string or an object with a `pattern`. Both forms count towards the index, so
  // the broken third entry is number 2.
  const { errors } = validatePermissionsContent('{"allowedBashPatterns": ["a", {"pattern": "b"}, "("]}');
  expect(errors).toMatchObject([
    { path: 'allowedBashPatterns[2]', message: 'allowedBashPatterns[2]: Invalid regex pattern: (' },
  ]);
});

it.each(['deniedBashPatterns', 'deniedMcpPatterns'])('reports an entry of %s that would deny nothing', (list) => {
  // The first entry is a good pattern, so the error has to point at index 1, where the group is
  // never closed.
  const result = validatePermissionsContent(JSON.stringify({ [list]: ['^rm', '^curl ('] }));
  expect(result).toMatchObject({ valid: false, errors: [{ path: `${list}[1]` }] });
});

describe('a path', () => {
  // `/w/notes-old` begins with the same characters as the workspace `/w/notes` but lies outside
  // it, so comparing bare prefixes would not do. A source's config one folder too deep and a
  // `config.json` directly in the workspace aren't recognized either.
  it.each([
    ['/w/notes/sources/linear/config.json', 'source', 'linear'],
    ['/w/notes/skills/a/SKILL.md', 'skill', 'a'],
    ['C:\\notes\\statuses\\config.json', 'statuses', undefined],
    ['/w/notes/sources/a/permissions.json', 'permissions', 'a'],
    ['/w/notes/automations.json', 'automations', undefined],
    ['/w/notes-old/statuses/config.json', undefined, undefined],
    ['/w/notes/sources/a/b/config.json', undefined, undefined],
    ['/w/notes/config.json', undefined, undefined],
  ])('%s is %s', (path, type, slug) => {
    // The path with a drive letter needs a root of the same form; the other rows share `/w/notes`.
    const detection = detectConfigFileType(path, path.startsWith('C:') ? 'C:\\notes' : '/w/notes');
    // With no detection both values are `undefined`, so rows that match and rows that don't go
    // through one comparison.
    expect([detection?.type, detection?.slug]).toEqual([type, slug]);
  });

  it('tells the way to the right validator', () => {
    const detection = detectAppConfigFileType(join(folder, 'tool-icons', 'tool-icons.json'))!;
    // `{}` has no `tools`, so an error at that path shows that the detection led to the tool icon
    // validator.
    expect(validateConfigFileContent(detection, '{}')?.errors[0]).toMatchObject({ path: 'tools' });
    expect(detectAppConfigFileType(join(folder, 'config.json'))).toBeNull();
  });
});

it('writes findings for an agent', () => {
  const issue = { file: 'a.json', path: 'b', message: 'Wrong', severity: 'error' as const };
  expect(formatValidationResult({ valid: true, errors: [], warnings: [] })).toBe('All configuration files are valid.');
  // The text ends in a newline because an empty line follows the error block even when no warnings
  // come after it. The warning block below ends without one.
  expect(formatValidationResult({ valid: false, errors: [issue], warnings: [] })).toBe(
    'Configuration has errors:\n\n**Errors:**\n- `a.json` at `b`: Wrong\n',
  );
  const warning = { ...issue, severity: 'warning' as const, suggestion: 'Mend it' };
  expect(formatValidationResult({ valid: true, errors: [], warnings: [warning] })).toBe(
    'Configuration is valid with warnings:\n\n**Warnings:**\n- `a.json` at `b`: Wrong\n  → Mend it',
  );
});
