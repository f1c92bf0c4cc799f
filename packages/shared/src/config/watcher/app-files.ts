/*
 * Watches the config folder, the app themes folder and the app permissions folder for all
 * subscribers together. The first subscription opens the watches and the end of the last one
 * closes them. A change goes from a folder watch to a debounced key, then to a handler that reads
 * the file anew, and #tell passes the result to the listeners. Theme ids and the text of the
 * connections are remembered between changes, so that a removed theme can be told as gone and
 * unchanged connections are not told again.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { getAppPermissionsDir, permissionsConfigCache } from '../../permissions/rules/permissions-config.ts';
import { debug } from '../../utils/debug.ts';
import { readJsonFileSync } from '../../utils/disk/files.ts';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { PREFERENCES_FILE } from '../paths.ts';
import { loadStoredConfig } from '../storage.ts';
import { getAppThemesDir, loadAppTheme, loadPresetTheme, loadPresetThemes } from '../themes/theme-files.ts';
import type { UserPreferences } from '../types.ts';
import { validateConfig, validatePreferences } from '../validators/app-config.ts';
import type { AppFileCallbacks } from './callbacks.ts';
import { Debouncer } from './debouncer.ts';
import { type FolderWatch, watchFolder } from './folder-watch.ts';
import { notify } from './notify.ts';

/**
 * Follows the files that configure the whole application. There is a watcher for each workspace, and with hundreds of
 * them each change would be checked and loaded hundreds of times, so they share this one.
 */
class AppFiles {
  readonly #listeners = new Set<AppFileCallbacks>();
  readonly #debouncer = new Debouncer();
  /**
   * Ids found at the start or reported since. An id outlives its file until the debounced handler
   * deletes it, which is how a removal comes to be told once.
   */
  readonly #knownThemes = new Set<string>();
  #watches: FolderWatch[] = [];
  #connections = '';

  /** Returns the function that ends it. */
  subscribe(callbacks: AppFileCallbacks): () => void {
    // Two watchers may have been given the same record.
    const listener = { ...callbacks };
    if (this.#listeners.size === 0) this.#start();
    this.#listeners.add(listener);
    return () => {
      // The result of delete makes a second call of the returned function harmless: #stop does not
      // run again for a listener that already left.
      if (this.#listeners.delete(listener) && this.#listeners.size === 0) this.#stop();
    };
  }

  #start(): void {
    this.#watch(CONFIG_DIR, 'global configs', (name) => this.#configFileChanged(name));
    this.#watch(getAppThemesDir(), 'app themes directory', (name) => this.#themeFileChanged(name));
    this.#watch(getAppPermissionsDir(), 'app permissions directory', (name) => {
      if (name && name !== 'default.json') return;
      this.#debouncer.schedule('default-permissions', () => {
        permissionsConfigCache.invalidateDefaults();
        permissionsConfigCache.getDefaultConfig();
        this.#tell('onDefaultPermissionsChange');
      });
    });
    for (const id of listThemeIds()) this.#knownThemes.add(id);
    // The baseline for #handleConfigChange. Without a stored config it is "[]", the same text that
    // a config without connections gives later, so saving some other setting does not count as a
    // change of them.
    this.#connections = JSON.stringify(loadStoredConfig()?.llmConnections ?? []);
  }

  /**
   * Waiting work is dropped too, so nothing is told after the last listener has left. The
   * debouncer can be used again afterwards, which the next #start relies on; #connections stays,
   * since #start overwrites it.
   */
  #stop(): void {
    this.#debouncer.dispose();
    for (const watch of this.#watches) watch.dispose();
    this.#watches = [];
    this.#knownThemes.clear();
  }

  #watch(path: string, what: string, onChange: (name: string | undefined) => void): void {
    // A folder that cannot be made or watched is logged and left out, and the others are still
    // followed.
    try {
      mkdirSync(path, { recursive: true });
      this.#watches.push(watchFolder(path, onChange));
    } catch (error) {
      debug(`[ConfigWatcher] Error watching ${what}:`, error);
    }
  }

  #configFileChanged(name: string | undefined): void {
    const handlers: Readonly<Record<string, () => void>> = {
      'config.json': () => this.#handleConfigChange(),
      'preferences.json': () => this.#handlePreferencesChange(),
      'theme.json': () => this.#tell('onAppThemeChange', loadAppTheme()),
    };
    for (const [file, handle] of Object.entries(handlers)) {
      // A change without a name may be of any of these files, so each gets its handler scheduled.
      // Other names in the folder match none and are ignored.
      if (!name || name === file) this.#debouncer.schedule(file, handle);
    }
  }

  #handleConfigChange(): void {
    const result = validateConfig();
    if (!result.valid) return this.#tell('onValidationError', 'config.json', result);
    const config = loadStoredConfig();
    if (!config) return this.#tell('onError', 'config.json', new Error('Failed to load config'));
    this.#tell('onConfigChange', config);
    const connections = config.llmConnections ?? [];
    const text = JSON.stringify(connections);
    // Turning on a setting leaves the text equal and ends here, after onConfigChange alone. Adding
    // a first connection turns "[]" into a list of one, and both callbacks run.
    if (text === this.#connections) return;
    this.#connections = text;
    this.#tell('onLlmConnectionsChange', connections);
  }

  #handlePreferencesChange(): void {
    const result = validatePreferences();
    if (!result.valid) return this.#tell('onValidationError', 'preferences.json', result);
    if (!existsSync(PREFERENCES_FILE)) return;
    try {
      this.#tell('onPreferencesChange', readJsonFileSync(PREFERENCES_FILE) as UserPreferences);
    } catch (error) {
      debug('[ConfigWatcher] Error loading preferences', error);
    }
  }

  #themeFileChanged(name: string | undefined): void {
    if (name && !name.endsWith('.json')) return;
    // For "mine.json" this is just "mine". Without a name, the known ids cover themes that were
    // removed and the listed ones those that were added; an id in both is scheduled twice under
    // one key and so handled once.
    const ids = name ? [name.slice(0, -'.json'.length)] : [...this.#knownThemes, ...listThemeIds()];
    for (const id of ids) this.#debouncer.schedule(`preset-theme:${id}`, () => this.#handlePresetThemeChange(id));
  }

  #handlePresetThemeChange(id: string): void {
    const exists = existsSync(join(getAppThemesDir(), `${id}.json`));
    // The deletion is also the test: a known theme whose file is gone goes on and is told as null,
    // while an unknown one, such as a file made and removed within the debounce, ends here.
    if (!exists && !this.#knownThemes.delete(id)) return;
    if (exists) this.#knownThemes.add(id);
    this.#tell('onPresetThemeChange', id, exists ? loadPresetTheme(id) : null);
    this.#tell('onPresetThemesListChange', loadPresetThemes());
  }

  #tell<Name extends keyof AppFileCallbacks>(name: Name, ...args: Parameters<NonNullable<AppFileCallbacks[Name]>>) {
    for (const listener of this.#listeners) {
      notify(listener[name] as ((...values: typeof args) => void) | undefined, ...args);
    }
  }
}

export const appFiles = new AppFiles();

function listThemeIds(): string[] {
  try {
    const names = readdirSync(getAppThemesDir()).filter((name) => name.endsWith('.json'));
    return names.map((name) => name.slice(0, -'.json'.length));
  } catch (error) {
    debug('[ConfigWatcher] Error scanning themes:', error);
    return [];
  }
}
