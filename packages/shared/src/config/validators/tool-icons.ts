/*
 * Checks the tool icon config and, when it is read from disk, the icon files it names.
 * `validateToolIcons` merges two passes over the same text: the schema with its checks of IDs,
 * commands and extensions, and a lenient one that parses the text again and looks for each icon on
 * disk. The second doesn't depend on the first, so missing files are reported even if an entry
 * breaks the schema.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { z } from 'zod';
import { getToolIconsDir, TOOL_ICONS_JSON } from '../../icons/tool-icons.ts';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { ToolIconsConfigSchema, type ToolIconEntrySchema } from '../schemas/tool-icons.ts';
import type { ValidationResult } from '../validation-result.ts';
import { Findings, mergeResults, oneWarning } from '../checks/findings.ts';
import { checkFile, checkJsonText } from '../checks/json-file.ts';

type Tool = z.infer<typeof ToolIconEntrySchema>;

const FILE = 'tool-icons/tool-icons.json';
const ICON_EXTENSIONS = new Set(['.png', '.ico', '.svg', '.jpg', '.jpeg']);

export function validateToolIcons(): ValidationResult {
  return checkFile(join(getToolIconsDir(), TOOL_ICONS_JSON), FILE, {
    missing: () => oneWarning(FILE, 'Tool icons config does not exist (using defaults)'),
    content: (text) => mergeResults([validateToolIconsContent(text), findMissingIcons(text)]),
  });
}

export function validateToolIconsContent(text: string): ValidationResult {
  return checkJsonText(text, FILE, ToolIconsConfigSchema, ({ tools }, findings) => {
    checkIds(tools, findings);
    checkCommands(tools, findings);
    checkExtensions(tools, findings);
  });
}

function checkIds(tools: Tool[], findings: Findings): void {
  const seen = new Set<string>();
  for (const { id } of tools) {
    if (seen.has(id)) {
      findings.error(`tools[id=${id}]`, `Duplicate tool ID '${id}'`, 'Each tool must have a unique ID');
    }
    seen.add(id);
  }
}

/**
 * The first tool to name a command stays its owner, and each later mention gives a warning. That
 * includes a repeat within one tool: `git` with the commands `['git', 'git']` is told that `git`
 * also maps it.
 */
function checkCommands(tools: Tool[], findings: Findings): void {
  const owners = new Map<string, string>();
  for (const { id, commands } of tools) {
    for (const command of commands) {
      const owner = owners.get(command);
      if (owner === undefined) owners.set(command, id);
      else {
        findings.warn(
          `tools[id=${id}].commands`,
          `Command '${command}' is also mapped by tool '${owner}'`,
          'Commands should be unique across tools for unambiguous icon resolution',
        );
      }
    }
  }
}

function checkExtensions(tools: Tool[], findings: Findings): void {
  for (const { id, icon } of tools) {
    // Taken from the last dot and lowercased, so `a.b.PNG` gives `.png`. The test for a dot
    // matters: without one `lastIndexOf` gives -1, and `plain` would yield `n` instead of an empty
    // extension.
    const extension = icon.includes('.') ? icon.slice(icon.lastIndexOf('.')).toLowerCase() : '';
    if (ICON_EXTENSIONS.has(extension)) continue;
    const message = `Icon '${icon}' has unrecognized extension '${extension}'`;
    findings.warn(`tools[id=${id}].icon`, message, 'Supported formats: .png, .ico, .svg, .jpg');
  }
}

/** Looks at every entry that has an icon, whatever else is wrong with the file. */
function findMissingIcons(text: string): ValidationResult {
  const findings = new Findings(FILE);
  for (const { id, icon } of readTools(text)) {
    // The entries haven't been through the schema, so `icon` may have any type; a missing or empty
    // one is passed over. `id` is just as open, hence `String(id)` below.
    if (typeof icon !== 'string' || !icon || existsSync(join(getToolIconsDir(), icon))) continue;
    findings.warn(
      `tools[id=${String(id)}].icon`,
      `Icon file '${icon}' not found in tool-icons directory`,
      `Place '${icon}' in ~/.velto/tool-icons/`,
      `tool-icons/${icon}`,
    );
  }
  return findings.result();
}

/**
 * Gives the entries of `tools` that are objects. Text that doesn't parse, or has no such array,
 * gives an empty list, so this pass adds no finding of its own about it.
 */
function readTools(text: string): Record<string, unknown>[] {
  try {
    const config = safeJsonParse(text);
    return isRecord(config) && Array.isArray(config.tools) ? config.tools.filter(isRecord) : [];
  } catch {
    return [];
  }
}
