import { existsSync } from 'node:fs';
import { LABEL_CONFIG_FILE } from '../labels/config.ts';
import { debug } from '../utils/debug.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { mayRestoreFiles } from '../utils/disk/git-folder.ts';
import { isRecord } from '../utils/is-record.ts';
import { trySaving } from '../utils/disk/json-store.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { mergeJson } from '../utils/merge-json.ts';
import { readName } from '../utils/read-name.ts';
import { placeOf } from '../workspaces/places.ts';
import { readToChange, saveSettings, withOthers } from '../workspaces/settings-file.ts';
import { getDefaultViews } from './defaults.ts';
import type { ViewConfig, ViewsConfig } from './types.ts';

export const VIEWS_FILE = 'views.json';

/** Seeds a missing file; one that can't be read shows the default views and stays as it is. */
export function loadViewsConfig(root: string): ViewsConfig {
  const path = placeOf(root, VIEWS_FILE);
  if (!existsSync(path)) return migrateFromSmartLabels(root) ?? seedViews(root);
  try {
    const config = withOthers(root, VIEWS_FILE, readJsonFileSync(path));
    if (!isSound(config)) notePassedOverFile(path);
    return config as ViewsConfig;
  } catch (error) {
    debug('[loadViewsConfig] Failed to parse config:', error);
    notePassedOverFile(path);
    return { version: 1, views: getDefaultViews() };
  }
}

const isSound = (stored: unknown) => isRecord(stored) && Array.isArray(stored.views) && stored.views.every(isRecord);

export function saveViewsConfig(root: string, config: ViewsConfig): void {
  try {
    saveSettings(root, VIEWS_FILE, JSON.stringify(config, null, 2), isSound);
  } catch (error) {
    debug('[saveViewsConfig] Failed to save config:', error);
    throw error;
  }
}

/** People write the file by hand, and one view without an id or a name must not stop the whole sidebar. */
export function listViews(root: string): ViewConfig[] {
  const config: unknown = loadViewsConfig(root);
  const views: unknown[] = isRecord(config) && Array.isArray(config.views) ? config.views : [];
  return views.filter(isRecord).map((view, index) => {
    const id = typeof view.id === 'string' ? view.id.toWellFormed() : `view-${index + 1}`;
    return { ...view, id, name: readName(view.name, id) } as ViewConfig;
  });
}

/** Made from the list `given`, in whose place there may be another by now. */
export function saveViews(root: string, views: ViewConfig[], given?: ViewConfig[]): void {
  readToChange(root, VIEWS_FILE, isRecord);
  const merged = given ? (mergeJson(given, views, listViews(root)) as ViewConfig[]) : views;
  saveViewsConfig(root, { version: 1, views: merged });
}

/** Views were once kept beside the labels, as "smart labels". */
export function migrateFromSmartLabels(root: string): ViewsConfig | undefined {
  const labelFile = placeOf(root, LABEL_CONFIG_FILE);
  if (!existsSync(labelFile)) return undefined;
  try {
    const stored = readJsonFileSync(labelFile);
    if (!isRecord(stored) || !Array.isArray(stored.smartLabels)) return undefined;
    const { smartLabels, ...labels } = stored;
    const views = (smartLabels as ViewConfig[]).map((view) => ({ ...view, id: view.id.replace(/^smart-/, 'view-') }));
    const config = { version: 1, views };
    saveViewsConfig(root, config);
    removeSmartLabels(labelFile, labels);
    debug('[loadViewsConfig] Migrated from legacy smartLabels');
    return config;
  } catch (error) {
    debug('[loadViewsConfig] Failed to move smart labels:', error);
    return undefined;
  }
}

/** The views are safe by now: left where they were they do no harm, but seeding the defaults over them would. */
function removeSmartLabels(labelFile: string, labels: Record<string, unknown>): void {
  try {
    saveTextFile(labelFile, JSON.stringify(labels, null, 2));
  } catch (error) {
    debug('[loadViewsConfig] Failed to remove smartLabels from the label file:', error);
  }
}

function seedViews(root: string): ViewsConfig {
  debug('[loadViewsConfig] No config found, seeding with default views');
  const config = { version: 1, views: getDefaultViews() };
  if (mayRestoreFiles(root)) trySaving(() => saveViewsConfig(root, config));
  return config;
}
