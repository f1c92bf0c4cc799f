/*
 * Decides which catalog the program uses and remembers the last one adopted from the network. A
 * service starts with the built-in catalog; only `refresh` reads the cache file and then the
 * remote address, and both candidates pass through the same version check. The getters answer at
 * once from memory, so before the first refresh they return the built-in catalog. The exported
 * functions at the end all work on one shared instance.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/disk/files.ts';
import { CONFIG_DIR } from '../utils/paths.ts';
import { DEFAULT_CATALOG } from './built-in/catalog.ts';
import { fetchRemoteCatalog } from './remote.ts';
import type { Catalog } from './types.ts';
import { validateCatalog } from './validation.ts';

export { DEFAULT_CATALOG } from './built-in/catalog.ts';
export { fetchRemoteCatalog } from './remote.ts';
export { validateCatalog } from './validation.ts';

export const CATALOG_CACHE_FILENAME = 'catalog.json';

type CatalogSource = 'default' | 'cache' | 'remote';

interface CatalogServiceOptions {
  cacheFile: string;
  /**
   * A function rather than a value, so that the address is looked up anew at each refresh.
   */
  getRemoteUrl: () => string | undefined;
}

/** Holds the newest catalog of three: the built-in one, the last one fetched, and the published one. */
export class CatalogService {
  #catalog = DEFAULT_CATALOG;
  #source: CatalogSource = 'default';
  #refreshing: Promise<Catalog> | undefined;
  readonly #options: CatalogServiceOptions;

  constructor(options: CatalogServiceOptions) {
    this.#options = options;
  }

  get catalog(): Catalog {
    return this.#catalog;
  }

  get source(): CatalogSource {
    return this.#source;
  }

  /** Never fails; callers that come meanwhile share the running refresh. */
  refresh(): Promise<Catalog> {
    // The field is cleared once the run settles, so later calls start a new refresh instead of
    // getting the old result.
    this.#refreshing ??= this.#refresh().finally(() => {
      this.#refreshing = undefined;
    });
    return this.#refreshing;
  }

  async #refresh(): Promise<Catalog> {
    const cached = this.#readCache();
    // The cache comes first, so that it still serves when the fetch fails. A second refresh reads
    // it again, and with an equal version the source changes from `remote` to `cache`.
    if (cached) this.#adopt(cached, 'cache');
    const url = this.#options.getRemoteUrl();
    if (!url) {
      debug(`[catalog] remote disabled (VELTO_CATALOG_URL unset) — using ${this.#source}`);
      return this.#catalog;
    }
    const remote = await fetchRemoteCatalog(url);
    // Only an adopted catalog is stored, in its validated form. A remote one that is too old
    // leaves the cache file alone.
    if (remote && this.#adopt(remote, 'remote')) this.#writeCache(remote);
    return this.#catalog;
  }

  /** Of equal versions the later source counts: it may correct what the earlier one says. */
  #adopt(catalog: Catalog, source: CatalogSource): boolean {
    // With version 12 held, 11 is refused while 12 and 13 replace it.
    if (catalog.version < this.#catalog.version) {
      const versions = `${catalog.version} < current ${this.#catalog.version}`;
      debug(`[catalog] ${source} version ${versions} — keeping ${this.#source}`);
      return false;
    }
    this.#catalog = catalog;
    this.#source = source;
    debug(`[catalog] resolved from ${source} (version ${catalog.version})`);
    return true;
  }

  #readCache(): Catalog | undefined {
    try {
      const { cacheFile } = this.#options;
      // Validated again, since the file may have been changed on disk. Content that is not an
      // object becomes version 0 and so loses to a higher built-in version.
      return existsSync(cacheFile) ? validateCatalog(readJsonFileSync(cacheFile)) : undefined;
    } catch (error) {
      debug('[catalog] Failed to read the cache:', error);
      return undefined;
    }
  }

  /**
   * A failed write is only logged: the catalog stays adopted in memory but is not there at the
   * next start.
   */
  #writeCache(catalog: Catalog): void {
    try {
      mkdirSync(join(this.#options.cacheFile, '..'), { recursive: true });
      atomicWriteFileSync(this.#options.cacheFile, JSON.stringify(catalog));
    } catch (error) {
      debug('[catalog] Failed to write the cache:', error);
    }
  }
}

/**
 * Creating the instance reads neither the file nor the network, so importing this module stays
 * cheap.
 */
const service = new CatalogService({
  cacheFile: join(CONFIG_DIR, CATALOG_CACHE_FILENAME),
  getRemoteUrl: () => process.env.VELTO_CATALOG_URL,
});

/** The catalog held now, without network. */
export function getCatalog(): Catalog {
  return service.catalog;
}

export function refreshCatalog(): Promise<Catalog> {
  return service.refresh();
}

export function getResolvedSource(): CatalogSource {
  return service.source;
}
