/*
 * Installs the shipped tool icons into a fresh config folder, checks the files and their table
 * against each other, then installs again over a changed table.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { setBundledAssetsRoot } from '../utils/paths.ts';
import {
  ensureToolIcons,
  getToolIconsDir,
  listToolIconMappings,
  loadToolIconConfig,
  TOOL_ICONS_JSON,
} from './tool-icons.ts';

it('installs an icon for every shipped tool, and leaves the user’s own files alone', () => {
  freshConfigFolder();
  setBundledAssetsRoot(join(import.meta.dirname, '../../../../apps/desktop'));
  ensureToolIcons();
  const folder = getToolIconsDir();
  const tools = loadToolIconConfig(folder)!.tools;
  // The list leaves out tools whose icon can't be encoded, so equal ids prove that each one can be
  // shown.
  expect(listToolIconMappings(folder).map((tool) => tool.id)).toEqual(tools.map((tool) => tool.id));
  expect(readdirSync(folder).toSorted()).toEqual([...tools.map((tool) => tool.icon), TOOL_ICONS_JSON].toSorted());
  const commands = tools.flatMap((tool) => tool.commands);
  // The lookup takes the first tool that names a command, so a second would never be found.
  expect(new Set(commands).size).toBe(commands.length);

  writeFileSync(join(folder, TOOL_ICONS_JSON), '{"tools": []}');
  ensureToolIcons();
  expect(readFileSync(join(folder, TOOL_ICONS_JSON), 'utf8')).toBe('{"tools": []}');
});
