/*
 * Reads the automations file of a workspace when it is first asked for and keeps the result in
 * memory. `reload` validates the content and puts its sound part in force; where there is none,
 * `#goOn` keeps the earlier automations. Sound content is noted as the version to fall back on,
 * and slips are noted under the file's path. `catchUp` compares file stamps and reloads after a
 * change. Missing ids are written back to a file without slips, which is then read again.
 */
import { createLogger } from '../../utils/debug.ts';
import { safeJsonParse, stampOfFile } from '../../utils/disk/files.ts';
import { getLastSound, noteSlip, noteSound } from '../../utils/disk/last-sound.ts';
import { readFollowedFile } from '../../utils/disk/watched-files.ts';
import { changeAutomationsFile, giveMissingIds } from '../config-file.ts';
import { AUTOMATIONS_CONFIG_FILE, type AutomationEvent } from '../constants.ts';
import type { AutomationsConfigProvider } from '../events.ts';
import { resolveAutomationsConfigPath } from '../paths.ts';
import type { AutomationMatcher, AutomationsConfig } from '../schema.ts';
import { findSoundPart } from '../sound-part.ts';
import { validateAutomationsConfig } from '../validation.ts';
import { messageOf } from '../../utils/message-of.ts';
import { placesOf } from '../../workspaces/places.ts';
import { withOthers } from '../../workspaces/settings-file.ts';

const log = createLogger('automation-system');

export interface ConfigReloadResult {
  success: boolean;
  /** Actions, over all automations. */
  automationCount: number;
  /**
   * May be filled while the sound rest is in force, so `success: false` can come with a count
   * above zero.
   */
  errors: string[];
}

const NO_AUTOMATIONS: AutomationsConfig = { automations: {} };

/** The automations that are in force: what is sound in the file, or was when it could last be read. */
export class LoadedConfig implements AutomationsConfigProvider {
  readonly #root: string;
  #config?: AutomationsConfig;
  #stamp = '';

  constructor(workspaceRootPath: string) {
    this.#root = workspaceRootPath;
  }

  getConfig(): AutomationsConfig {
    if (!this.#config) {
      const { success, errors } = this.reload();
      if (!success) console.warn(`[AutomationSystem] Invalid automations config in ${this.#root}:`, errors);
    }
    // Leaves a value in any case, so a broken file isn't read again at every call.
    return (this.#config ??= NO_AUTOMATIONS);
  }

  getMatchersForEvent(event: string): AutomationMatcher[] {
    const { automations } = this.getConfig();
    // Keeps an event called `toString` from finding the method that objects inherit.
    return (Object.hasOwn(automations, event) && automations[event as AutomationEvent]) || [];
  }

  /** The watcher tells of an edit only after a while, and an event must not overtake the automation made for it. */
  catchUp(): void {
    // Before the first read there is nothing to catch up with, as `getConfig` will read the file
    // then.
    if (this.#config && this.#stamp !== this.#readStamp()) this.reload();
  }

  #readStamp(): string {
    return placesOf(this.#root, AUTOMATIONS_CONFIG_FILE).map(stampOfFile).join();
  }

  reload(): ConfigReloadResult {
    const path = resolveAutomationsConfigPath(this.#root);
    // Taken before the read: an edit in between leaves the older stamp here, and the next
    // `catchUp` reads again. A stamp taken afterwards would hide that edit.
    this.#stamp = this.#readStamp();
    let content: unknown;
    try {
      const text = readFollowedFile(path);
      content = withOthers(this.#root, AUTOMATIONS_CONFIG_FILE, text === undefined ? {} : safeJsonParse(text));
    } catch (error) {
      return this.#goOn(path, [`Failed to parse JSON: ${messageOf(error)}`]);
    }
    const { errors } = validateAutomationsConfig(content);
    const part = findSoundPart(content, getLastSound(path));
    if (!part) return this.#goOn(path, errors);
    const { file, config, wrong } = part;
    this.#config = config;
    const actions = Object.values(config.automations).flatMap((matchers) => matchers.flatMap((one) => one.actions));
    noteSound(path, actions.length > 0 ? file : undefined);
    if (wrong.length > 0) noteSlip({ path, spoils: 'some', names: wrong.join(', ') });
    else if (giveMissingIds(content as typeof file)) void this.#backfillIds();
    return { success: errors.length === 0, automationCount: actions.length, errors };
  }

  /** With the automations of before, also of an earlier start. */
  #goOn(path: string, errors: string[]): ConfigReloadResult {
    // Automations in force stay; the last sound file is used only when there are none yet.
    this.#config ??= validateAutomationsConfig(getLastSound(path) ?? {}).config;
    noteSlip({ path, spoils: 'automations' });
    return { success: false, automationCount: 0, errors };
  }

  /** Reads the file again under its lock, since an edit may be on its way. */
  async #backfillIds(): Promise<void> {
    try {
      // The file may have changed since `reload` looked at it, so it is validated again and gets
      // no ids if it has a slip by now.
      const isWritten = await changeAutomationsFile(
        this.#root,
        (file) => validateAutomationsConfig(file).valid && giveMissingIds(file),
      );
      if (isWritten) this.reload();
    } catch (error) {
      log.warn('[AutomationSystem] Failed to give ids to automations:', error);
    }
  }
}
