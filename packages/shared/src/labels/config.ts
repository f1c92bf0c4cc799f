import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { migrateLabelColors } from '../colors/migration.ts';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { mayRestoreFiles } from '../utils/disk/git-folder.ts';
import { isRecord } from '../utils/is-record.ts';
import { trySaving } from '../utils/disk/json-store.ts';
import { readName } from '../utils/read-name.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import { placeOf } from '../workspaces/places.ts';
import { saveSettings, withOthers } from '../workspaces/settings-file.ts';
import { getDefaultLabelConfig } from './defaults.ts';
import type { AutoLabelRule, LabelConfig, WorkspaceLabelConfig } from './types.ts';

export { getDefaultLabelConfig } from './defaults.ts';

export const LABEL_CONFIG_FILE = 'labels/config.json';

/** Names that differ only in case or accents count as equal. */
export const labelNameCollator = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Seeds a missing file with the default tree; one that can't be used reads as that tree and stays as it is. */
export function loadLabelConfig(workspaceRootPath: string): WorkspaceLabelConfig {
  const path = placeOf(workspaceRootPath, LABEL_CONFIG_FILE);
  if (!existsSync(path)) {
    debug('[loadLabelConfig] No config found, seeding with default labels');
    const config = getDefaultLabelConfig();
    if (!isWorkspaceAway(workspaceRootPath) && mayRestoreFiles(workspaceRootPath))
      trySaving(() => saveLabelConfig(workspaceRootPath, config));
    return config;
  }
  try {
    const stored = readJsonFileSync(path);
    if (!isLabelConfig(stored)) throw new Error('"labels" is not a list of labels');
    const all = withOthers(workspaceRootPath, LABEL_CONFIG_FILE, stored);
    const config = { ...all, labels: soundLabels(all.labels) };
    if (migrateLabelColors(config)) {
      debug('[loadLabelConfig] Migrated old color format, writing back');
      trySaving(() => saveLabelConfig(workspaceRootPath, config));
    }
    return config;
  } catch (error) {
    debug('[loadLabelConfig] Failed to parse config:', error);
    notePassedOverFile(path);
    return getDefaultLabelConfig();
  }
}

export function saveLabelConfig(workspaceRootPath: string, config: WorkspaceLabelConfig): void {
  try {
    saveSettings(workspaceRootPath, LABEL_CONFIG_FILE, JSON.stringify(config, null, 2), isSound);
  } catch (error) {
    debug('[saveLabelConfig] Failed to save config:', error);
    throw error;
  }
}

const isSound = (stored: unknown) =>
  isLabelConfig(stored) && isDeepStrictEqual(soundLabels(stored.labels), stored.labels);

export function isLabelConfig(value: unknown): value is WorkspaceLabelConfig {
  return isRecord(value) && isLabelList(value.labels);
}

function isLabelList(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.every((node) => isRecord(node) && (node.children == null || isLabelList(node.children)))
  );
}

/**
 * The labels of a hand-written tree as far as they are sound. Every message is held against the rules and every list of
 * sessions against the names, so one that is missing would stop both.
 */
function soundLabels(nodes: readonly unknown[]): LabelConfig[] {
  return nodes.filter(isNamed).map((node) => {
    const label = { ...node, name: readName(node.name, node.id) };
    if (Array.isArray(node.children)) label.children = soundLabels(node.children);
    else delete label.children;
    if (Array.isArray(node.autoRules)) label.autoRules = node.autoRules.filter(isRule);
    else delete label.autoRules;
    return label;
  });
}

type NamedNode = Omit<LabelConfig, 'name'> & { name?: unknown };

const isNamed = (node: unknown): node is NamedNode => isRecord(node) && typeof node.id === 'string' && node.id !== '';

function isRule(rule: unknown): rule is AutoLabelRule {
  if (!isRecord(rule) || typeof rule.pattern !== 'string') return false;
  return [rule.flags, rule.valueTemplate].every((text) => text == null || typeof text === 'string');
}
