/*
 * Finds the icon to show for a shell command line, using a JSON table and the image files beside
 * it. `ensureToolIcons` fills the folder from the shipped assets. The lookup and the list then
 * load the table, drop malformed entries and encode icons through the same helper. The table is
 * read again on each call, so an edit takes effect without a restart.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { CONFIG_DIR, getBundledAssetsDir } from '../utils/paths.ts';
import { encodeIconToDataUrl } from './encode.ts';
import { extractCommandNames } from './shell-commands.ts';

/**
 * The name of the folder both in the config directory and among the shipped assets.
 */
export const TOOL_ICONS_DIR_NAME = 'tool-icons';
export const TOOL_ICONS_JSON = 'tool-icons.json';

export interface ToolIconEntry {
  id: string;
  displayName: string;
  /** A file beside `tool-icons.json`. */
  icon: string;
  /**
   * Compared exactly with the names from `extractCommandNames`, which have no directory: "git",
   * not "/usr/bin/git".
   */
  commands: string[];
}

interface ToolIconConfig {
  tools: ToolIconEntry[];
}

interface ToolIconMatch {
  id: string;
  displayName: string;
  iconDataUrl: string;
}

export interface ToolIconMapping extends ToolIconMatch {
  commands: string[];
}

export function getToolIconsDir(): string {
  return join(CONFIG_DIR, TOOL_ICONS_DIR_NAME);
}

/** Copies the shipped files that are missing; a user's own version of one is never touched. */
export function ensureToolIcons(): void {
  try {
    const target = getToolIconsDir();
    mkdirSync(target, { recursive: true });
    const shipped = getBundledAssetsDir(TOOL_ICONS_DIR_NAME);
    // Only names are compared, so a shipped file with new content does not replace an installed
    // one.
    const present = new Set(readdirSync(target));
    // Without a shipped folder nothing is copied, but the target folder exists by now.
    for (const name of shipped ? readdirSync(shipped) : []) {
      if (!present.has(name)) atomicWriteFileSync(join(target, name), readFileSync(join(shipped!, name)));
    }
  } catch {
    // Commands are shown without their icons then; the start must go on.
  }
}

export function loadToolIconConfig(toolIconsDir: string): ToolIconConfig | undefined {
  try {
    const config = readJsonFileSync(join(toolIconsDir, TOOL_ICONS_JSON));
    if (!isRecord(config) || !Array.isArray(config.tools)) return undefined;
    // One malformed entry costs only itself; the other tools stay usable.
    return { ...config, tools: config.tools.filter(isToolIconEntry) };
  } catch {
    return undefined;
  }
}

/** The icon of the first command in the line that has one. */
export function resolveToolIcon(commandStr: string, toolIconsDir: string): ToolIconMatch | undefined {
  const tools = loadToolIconConfig(toolIconsDir)?.tools;
  if (!tools) return undefined;
  for (const name of extractCommandNames(commandStr)) {
    // Only the first tool that lists the name is tried. If its icon can't be encoded, the search
    // goes on with the next command of the line: in "cd repo && git pull", `git` gets its turn
    // when `cd` has no icon.
    const tool = tools.find((entry) => entry.commands.includes(name));
    const iconDataUrl = tool && encodeToolIcon(tool, toolIconsDir);
    if (iconDataUrl) return { id: tool.id, displayName: tool.displayName, iconDataUrl };
  }
  return undefined;
}

/** Every tool whose icon can be shown, for the settings page. */
export function listToolIconMappings(toolIconsDir: string): ToolIconMapping[] {
  const tools = loadToolIconConfig(toolIconsDir)?.tools ?? [];
  return tools.flatMap((tool) => {
    const iconDataUrl = encodeToolIcon(tool, toolIconsDir);
    const { id, displayName, commands } = tool;
    // An empty array makes `flatMap` leave the tool out.
    return iconDataUrl ? [{ id, displayName, iconDataUrl, commands }] : [];
  });
}

function encodeToolIcon(tool: ToolIconEntry, toolIconsDir: string): string | undefined {
  // The icon must be a bare file name, so "../outside.svg" gives undefined. No `resize` is passed,
  // so a raster icon over 50 KiB gives undefined as well.
  return isPathSegment(tool.icon) ? encodeIconToDataUrl(join(toolIconsDir, tool.icon)) : undefined;
}

function isToolIconEntry(value: unknown): value is ToolIconEntry {
  return (
    isRecord(value) &&
    [value.id, value.displayName, value.icon].every((text) => typeof text === 'string') &&
    Array.isArray(value.commands)
  );
}
