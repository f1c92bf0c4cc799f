/*
 * Checks the names and icons of tool calls against a small workspace on disk with one source, one
 * skill and one program icon. The files are written anew before each test, and the look-up reads
 * them through the real storage code.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getToolIconsDir } from '@velto/shared/icons/tool-icons';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it } from 'vitest';
import { resolveToolDisplayMeta } from './tool-display.ts';

const configFolder = dirname(getToolIconsDir());
const root = join(configFolder, 'workspace');
/**
 * The icons of the source and of git hold this same SVG, so one expected value serves for both.
 */
const SVG = `data:image/svg+xml;base64,${btoa('<svg/>')}`;

beforeEach(() => {
  freshConfigFolder();
  const source = {
    id: 'crm',
    slug: 'crm',
    name: 'CRM',
    tagline: 'Customers',
    type: 'api',
    provider: 'crm',
    enabled: true,
  };
  const files = {
    'workspace/sources/crm/config.json': JSON.stringify({
      ...source,
      api: { baseUrl: 'https://crm.example', authType: 'none' },
    }),
    'workspace/sources/crm/icon.svg': '<svg/>',
    'workspace/skills/tidy/SKILL.md': '---\nname: Tidy up\ndescription: Cleans\nicon: 🧹\n---\nClean.',
    'tool-icons/tool-icons.json': JSON.stringify({
      tools: [{ id: 'git', displayName: 'Git', icon: 'git.svg', commands: ['git'] }],
    }),
    'tool-icons/git.svg': '<svg/>',
  };
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(configFolder, path)), { recursive: true });
    writeFileSync(join(configFolder, path), content);
  }
});

const crm = { displayName: 'CRM', description: 'Customers', iconDataUrl: SVG, category: 'source' };

// These rows cover the different ways to a name. toMatchObject compares only the listed fields, so
// a row without an icon doesn't claim that there is none.
it.each([
  ['mcp__crm__list__all', {}, crm],
  ['mcp__api-bridge__api_crm', {}, crm],
  ['Skill', { skill: 'plugin:tidy' }, { displayName: 'Tidy up', iconDataUrl: '🧹', category: 'skill' }],
  ['Bash', { command: 'cd x && git pull' }, { displayName: 'Git', iconDataUrl: SVG }],
  ['Bash', { command: 'ls' }, { displayName: 'Terminal' }],
  ['mcp__session__browser_tool', {}, { displayName: 'Browser' }],
  ['mcp__session__list_flows', {}, { displayName: 'List flows', category: 'native' }],
  ['browser_tool', {}, { displayName: 'Browser Tool' }],
])('names %s %j', (toolName, input, expected) => {
  expect(resolveToolDisplayMeta(toolName, input, root)).toMatchObject(expected);
});

// In turn: no tool part, a tool that the internal server lacks, a slug that would leave the
// sources folder, a skill call without a skill, and a name that plain objects inherit, which must
// not be found in the table.
it.each(['mcp__crm', 'mcp__session__gone', 'mcp__../sources/crm__x', 'Skill', 'constructor'])(
  'has no name for %s',
  (toolName) => expect(resolveToolDisplayMeta(toolName, {}, root)).toBeUndefined(),
);
