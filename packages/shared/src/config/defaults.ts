import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PERMISSION_MODE_ORDER, parsePermissionMode, type PermissionMode } from '../permissions/mode-types.ts';
import { SWITCHES } from '../protocol/switches.ts';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync, TEMPORARY_FILE_PATTERN } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { CONFIG_DIR, getBundledAssetsDir } from '../utils/paths.ts';
import { CONFIG_DEFAULTS_FILE } from './paths.ts';
import type { ConfigDefaults } from './types.ts';

type Column = 'shipped' | 'fallback';

/** What a new workspace starts with. */
const WORKSPACE_DEFAULTS = {
  // Of the older scale.
  thinkingLevel: { shipped: 'think', fallback: 'medium' },
  permissionMode: { shipped: 'safe', fallback: 'ask' },
  cyclablePermissionModes: { shipped: ['safe', 'allow-all'], fallback: PERMISSION_MODE_ORDER },
  localMcpServers: { shipped: { enabled: true }, fallback: { enabled: true } },
} satisfies Record<keyof ConfigDefaults['workspaceDefaults'], Record<Column, unknown>>;

const columnOf = (rows: Record<string, Partial<Record<Column, unknown>>>, column: Column) =>
  Object.fromEntries(Object.entries(rows).flatMap(([key, row]) => ('shipped' in row ? [[key, row[column]]] : [])));

const configDefaults = (column: Column) =>
  ({
    version: '1.0',
    description: 'Default configuration values for Velto',
    defaults: columnOf(SWITCHES, column),
    workspaceDefaults: columnOf(WORKSPACE_DEFAULTS, column),
  }) as ConfigDefaults;

/** The `config-defaults.json` of the application's resource files. */
export const SHIPPED_CONFIG_DEFAULTS = configDefaults('shipped');

/** Stands in where those files can't be found. */
export const FALLBACK_CONFIG_DEFAULTS = configDefaults('fallback');

let directoryReady = false;
let defaultsSynced = false;

/** Makes the configuration directory and its defaults file ready, once per process. */
export function ensureConfigDir(): void {
  if (directoryReady) return;
  mkdirSync(CONFIG_DIR, { recursive: true });
  removeLeftovers();
  keepSearchesOut();
  ensureConfigDefaults();
  directoryReady = true;
}

/**
 * In a command line that the user has allowed, or in Execute, ripgrep goes through all that lies in a folder. It passes
 * over what this file names.
 */
function keepSearchesOut(): void {
  const file = join(CONFIG_DIR, '.ignore');
  if (existsSync(file)) return;
  try {
    writeFileSync(file, '/credentials.enc*\n/browser/\n/workspaces/*/messaging/whatsapp-auth/\n');
  } catch (error) {
    debug('[config] Could not keep searches out of the sign-ins:', error);
  }
}

export function ensureConfigDefaults(): void {
  syncConfigDefaults();
}

/** Replaces whatever is there, so that the values always belong to the installed version. */
export function syncConfigDefaults(): void {
  if (defaultsSynced) return;
  defaultsSynced = true;
  const shipped = findShippedDefaults();
  if (shipped) {
    const text = readFileSync(shipped, 'utf8');
    // A write waits for the disk, and every start would wait with it.
    if (existsSync(CONFIG_DEFAULTS_FILE) && readFileSync(CONFIG_DEFAULTS_FILE, 'utf8') === text) return;
    atomicWriteFileSync(CONFIG_DEFAULTS_FILE, text);
    debug('[config] Synced config-defaults.json from bundled assets');
  } else if (!existsSync(CONFIG_DEFAULTS_FILE)) {
    atomicWriteFileSync(CONFIG_DEFAULTS_FILE, JSON.stringify(FALLBACK_CONFIG_DEFAULTS, null, 2));
  }
}

/** Throws when the file is missing or no JSON. */
export function loadConfigDefaults(): ConfigDefaults {
  if (!existsSync(CONFIG_DEFAULTS_FILE)) {
    throw new Error(
      `config-defaults.json not found at ${CONFIG_DEFAULTS_FILE}. Ensure ensureConfigDir() was called at startup.`,
    );
  }
  const stored = readJsonFileSync(CONFIG_DEFAULTS_FILE);
  const record = isRecord(stored) ? stored : {};
  const section = isRecord(record.workspaceDefaults) ? record.workspaceDefaults : {};
  const { permissionMode, cyclablePermissionModes } = section;
  return {
    ...record,
    workspaceDefaults: {
      ...section,
      permissionMode: (typeof permissionMode === 'string' && parsePermissionMode(permissionMode)) || 'ask',
      cyclablePermissionModes: normalizeCyclableModes(cyclablePermissionModes),
    },
  } as ConfigDefaults;
}

/** Cycling needs two modes; a list with fewer becomes all of them. */
export function normalizeCyclableModes(value: unknown): PermissionMode[] {
  const names: unknown[] = Array.isArray(value) ? value : [];
  const parsed = names.map((name) => (typeof name === 'string' ? parsePermissionMode(name) : null));
  const modes = [...new Set(parsed.filter((mode) => mode !== null))];
  return modes.length < 2 ? [...PERMISSION_MODE_ORDER] : modes;
}

function findShippedDefaults(): string | undefined {
  const resources = getBundledAssetsDir('.');
  if (!resources) {
    debug('[config] No bundled assets dir found - using fallback config-defaults');
    return undefined;
  }
  const path = join(resources, 'config-defaults.json');
  if (existsSync(path)) return path;
  debug(`[config] Bundled config-defaults.json not found at: ${path} - using fallback`);
  return undefined;
}

const ABANDONED_AFTER_MS = 60 * 60_000;

/** A process that was killed while it wrote leaves its temporary file behind. */
function removeLeftovers(): void {
  for (const name of readdirSync(CONFIG_DIR)) {
    if (!TEMPORARY_FILE_PATTERN.test(name)) continue;
    const path = join(CONFIG_DIR, name);
    const modified = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
    if (modified !== undefined && modified < Date.now() - ABANDONED_AFTER_MS) rmSync(path, { force: true });
  }
}
