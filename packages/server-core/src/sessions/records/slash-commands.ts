import { existsSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import type { SlashCommandLists } from '@velto/shared/protocol/sessions';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import type { ManagedSession } from '../types.ts';

const unique = (names: string[]) => [...new Set(names)];

/** Whatever cannot be read only makes the lists shorter. */
function orNone<T>(read: () => T[]): T[] {
  return attempt(read, []);
}

/** What the session's agent has reported, then what it would find on disk. */
export function slashCommandsOf(session: ManagedSession | undefined): SlashCommandLists {
  const found = discoverDiskSlashCommands();
  return {
    slashCommands: unique([...(session?.agent?.getSdkSlashCommands?.() ?? []), ...found.slashCommands]),
    skills: unique([...(session?.agent?.getSdkSkills?.() ?? []), ...found.skills]),
  };
}

/**
 * Read anew each time: a command that was just added shows at the next "/". Only the user's own count: agents load
 * nothing from a working folder's ".claude", whose hooks would run unasked, and so don't know its commands either.
 */
export function discoverDiskSlashCommands(): SlashCommandLists {
  const folder = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
  const own = listClaudeCommandNames(join(folder, 'commands'));
  return {
    slashCommands: unique([...own, ...listEnabledPluginCommandNames(join(folder, 'plugins'))]),
    skills: listClaudeSkillNames(join(folder, 'skills')),
  };
}

/** "git/review.md" is "git:review". `above` holds the folders on the way here, which a link may lead back to. */
function listClaudeCommandNames(folder: string, prefix = '', above: string[] = []): string[] {
  return orNone(() => {
    const real = realpathSync(folder);
    if (above.includes(real)) return [];
    const namesOf = (entry: string) => {
      const path = join(folder, entry);
      if (statSync(path).isDirectory()) return listClaudeCommandNames(path, `${prefix}${entry}:`, [...above, real]);
      return entry.endsWith('.md') ? [prefix + entry.slice(0, -'.md'.length)] : [];
    };
    return readdirSync(folder).flatMap((entry) => orNone(() => namesOf(entry)));
  });
}

function listClaudeSkillNames(folder: string): string[] {
  return orNone(() => readdirSync(folder).filter((name) => existsSync(join(folder, name, 'SKILL.md'))));
}

function listEnabledPluginCommandNames(pluginsFolder: string): string[] {
  const plugins = orNone(() => {
    const manifest = readJsonFileSync(join(pluginsFolder, 'installed_plugins.json'));
    return isRecord(manifest) && isRecord(manifest.plugins) ? Object.entries(manifest.plugins) : [];
  });
  return plugins
    .flatMap(([key, installs]) => foldersOfPlugin(pluginsFolder, key, installs))
    .flatMap((folder) => listClaudeCommandNames(join(folder, 'commands')));
}

/** The key is "name@marketplace", or a bare name. */
function foldersOfPlugin(pluginsFolder: string, key: string, installs: unknown): string[] {
  const records = Array.isArray(installs) ? installs.filter(isRecord) : [];
  const folders = records.flatMap(({ installPath: path }) => (typeof path === 'string' && path ? [path] : []));
  const [, name, marketplace] = /^(.+)@([^@]+)$/.exec(key) ?? [];
  if (name && marketplace) folders.push(join(pluginsFolder, 'marketplaces', marketplace, 'plugins', name));
  return folders;
}
