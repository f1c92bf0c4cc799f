import { existsSync, mkdirSync } from 'node:fs';
import { debug } from '../../utils/debug.ts';
import { listEntityFolders } from '../../utils/disk/entity-folders.ts';

interface EntityFolderOptions<Entity> {
  path: string;
  kind: 'sources' | 'skills';
  load: (slug: string) => Entity | null;
  list: () => Entity[];
  onChange: (slug: string, entity: Entity | null) => void;
  onListChange: (entities: Entity[]) => void;
  onError: (error: Error) => void;
}

/** Knows which sources or skills there were, to tell which are new and which are gone. */
export class EntityFolder<Entity> {
  readonly #options: EntityFolderOptions<Entity>;
  readonly #known = new Set<string>();

  constructor(options: EntityFolderOptions<Entity>) {
    this.#options = options;
  }

  knows(slug: string): boolean {
    return this.#known.has(slug);
  }

  scan(): void {
    const { path, kind } = this.#options;
    this.#known.clear();
    try {
      mkdirSync(path, { recursive: true });
      for (const slug of listEntityFolders(path)) this.#known.add(slug);
    } catch (error) {
      debug(`[ConfigWatcher] Error scanning ${kind}:`, error);
    }
  }

  handleChange(): void {
    const { path, kind, list, onListChange, onError } = this.#options;
    try {
      // Git takes the whole folder away with its last entry.
      const slugs = existsSync(path) ? listEntityFolders(path) : [];
      for (const slug of slugs) this.#greet(slug);
      this.#forget([...this.#known].filter((slug) => !slugs.includes(slug)));
      onListChange(list());
    } catch (error) {
      debug(`[ConfigWatcher] Error handling ${kind} dir change:`, error);
      onError(error instanceof Error ? error : new Error(String(error)));
    }
  }

  /** A folder without a readable file yet is reported when that is written. */
  #greet(slug: string): void {
    if (this.#known.has(slug)) return;
    this.#known.add(slug);
    const entity = this.#options.load(slug);
    if (entity) this.#options.onChange(slug, entity);
  }

  #forget(slugs: string[]): void {
    for (const slug of slugs) {
      this.#known.delete(slug);
      this.#options.onChange(slug, null);
    }
  }
}
