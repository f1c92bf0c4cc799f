/*
 * Runs at most one configuration watcher for an agent's workspace, logs what it reports and hands
 * it on to the agent's callbacks. The subscriptions are built once per start but look up the
 * callbacks when an event comes, which lets updateCallbacks work without a restart. In headless
 * mode start only logs, and isRunning stays false.
 */
import type { ConfigWatcherCallbacks } from '../../config/watcher/callbacks.ts';
import { createConfigWatcher } from '../../config/watcher/config-watcher.ts';
import { debug } from '../../utils/debug.ts';

type Forwarded = Pick<
  ConfigWatcherCallbacks,
  | 'onSourceChange'
  | 'onSourcesListChange'
  | 'onSkillChange'
  | 'onSkillsListChange'
  | 'onWorkspacePermissionsChange'
  | 'onSourcePermissionsChange'
  | 'onDefaultPermissionsChange'
  | 'onError'
>;

interface AgentConfigCallbacks extends Forwarded {
  /** Only the messages of the result. */
  onValidationError?: (file: string, errors: string[]) => void;
}

interface ConfigWatcherManagerConfig {
  workspaceRootPath: string;
  isHeadless?: boolean;
  onDebug?: (message: string) => void;
}

/**
 * A null value is how the watcher's event tells a deletion; anything else counts as an update.
 */
const change = (slug: string, value: unknown) => `${slug} ${value === null ? 'deleted' : 'updated'}`;

/** Lets an agent follow the configuration of its workspace while it runs. */
export class ConfigWatcherManager {
  readonly #config: ConfigWatcherManagerConfig;
  #callbacks: AgentConfigCallbacks;
  /**
   * Null means stopped. Both start and stop go by this field, so calling either twice in a row has
   * no further effect.
   */
  #watcher: { stop(): void } | null = null;

  constructor(config: ConfigWatcherManagerConfig, callbacks: AgentConfigCallbacks = {}) {
    this.#config = config;
    this.#callbacks = callbacks;
  }

  start(): void {
    if (this.#watcher) return;
    if (this.#config.isHeadless) {
      this.#debug('Config watching disabled in headless mode');
      return;
    }
    // Set only once the watcher exists: if creating it throws, the manager still counts as stopped
    // and start can be called again.
    this.#watcher = createConfigWatcher(this.#config.workspaceRootPath, this.#subscriptions());
    this.#debug('Config watcher started');
  }

  stop(): void {
    if (!this.#watcher) return;
    this.#watcher.stop();
    // Without this, isRunning would stay true and a later start would return early.
    this.#watcher = null;
    this.#debug('Config watcher stopped');
  }

  isRunning(): boolean {
    return this.#watcher !== null;
  }

  /** Those given replace the ones of the same name, also on a running watcher. */
  updateCallbacks(callbacks: AgentConfigCallbacks): void {
    // Names left out keep their callback, while a name passed explicitly as undefined loses it,
    // because the spread copies that too.
    this.#callbacks = { ...this.#callbacks, ...callbacks };
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspaceRootPath;
  }

  #subscriptions(): ConfigWatcherCallbacks {
    // The Name parameter ties each description to the arguments of its own callback, so a mismatch
    // fails to compile.
    const forward =
      <Name extends keyof Forwarded>(
        name: Name,
        describe: (...args: Parameters<NonNullable<Forwarded[Name]>>) => string,
      ) =>
      (...args: Parameters<NonNullable<Forwarded[Name]>>) => {
        this.#debug(describe(...args));
        // The callback is read here, at the time of the event; taking it when the subscription is
        // built would pin the old one. The event is logged first, so it shows up even if no
        // callback is set or the callback throws.
        (this.#callbacks[name] as ((...values: typeof args) => void) | undefined)?.(...args);
      };
    return {
      onSourceChange: forward('onSourceChange', (slug, source) => `Source changed: ${change(slug, source)}`),
      onSourcesListChange: forward('onSourcesListChange', ({ length }) => `Sources list changed: ${length} sources`),
      onSkillChange: forward('onSkillChange', (slug, skill) => `Skill changed: ${change(slug, skill)}`),
      onSkillsListChange: forward('onSkillsListChange', ({ length }) => `Skills list changed: ${length} skills`),
      onWorkspacePermissionsChange: forward(
        'onWorkspacePermissionsChange',
        (id) => `Workspace permissions changed: ${id}`,
      ),
      onSourcePermissionsChange: forward('onSourcePermissionsChange', (slug) => `Source permissions changed: ${slug}`),
      onDefaultPermissionsChange: forward('onDefaultPermissionsChange', () => 'Default permissions changed'),
      onError: forward('onError', (file, error) => `Config file error: ${file} - ${error.message}`),
      // Doesn't go through forward because the arguments differ: the watcher gives a result with
      // error objects, the agent gets only their message strings.
      onValidationError: (file, { errors }) => {
        const messages = errors.map(({ message }) => message);
        this.#debug(`Config validation error: ${file} - ${messages.join(', ')}`);
        this.#callbacks.onValidationError?.(file, messages);
      },
    };
  }

  #debug(message: string): void {
    debug('[ConfigWatcherManager]', message);
    this.#config.onDebug?.(`[ConfigWatcherManager] ${message}`);
  }
}
