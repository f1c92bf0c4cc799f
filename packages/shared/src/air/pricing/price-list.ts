/*
 * Keeps model prices in memory, backed by a JSON file and renewed from public addresses. getIndex
 * answers at once with what it has, so the outcome of a refresh that it starts is seen only by
 * later calls. A refresh tries the addresses in order and stops once one has yielded prices and
 * they are stored.
 */
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CONFIG_FILE } from '../../config/paths.ts';
import { debug } from '../../utils/debug.ts';
import { atomicWriteFile, tryReadJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { buildPriceIndex, slimFeed, type PriceIndex, type PriceTable } from './prices.ts';

const SOURCES = [
  'https://raw.githubusercontent.com/BerriAI/litellm/main/model_prices_and_context_window.json',
  'https://cdn.jsdelivr.net/gh/BerriAI/litellm@main/model_prices_and_context_window.json',
];
const CACHE_FILE = join(dirname(CONFIG_FILE), 'cache', 'model-prices.json');
const TTL_MS = 24 * 60 * 60_000;
const FETCH_TIMEOUT_MS = 15_000;

async function fetchFeed(url: string): Promise<PriceTable | undefined> {
  const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
  const raw: unknown = response.ok ? await response.json() : undefined;
  const table = isRecord(raw) ? slimFeed(raw) : {};
  // An error page in JSON would otherwise wipe out all prices for a day.
  return Object.keys(table).length > 0 ? table : undefined;
}

/**
 * The prices of models, from the public list by way of a file. Nothing is read or fetched before the first question.
 */
export class PriceList {
  readonly #sources: readonly string[];
  readonly #cacheFile: string;
  #index: PriceIndex | undefined;
  /**
   * Zero makes a missing or unreadable file count as out of date, so that the first question
   * starts a refresh.
   */
  #fetchedAt = 0;
  #refreshing: Promise<void> | undefined;

  constructor(sources = SOURCES, cacheFile = CACHE_FILE) {
    this.#sources = sources;
    this.#cacheFile = cacheFile;
  }

  /** What is known now; prices older than a day are renewed in the background. */
  getIndex(now = Date.now()): PriceIndex {
    // Has to come before the age check, because reading the file is what sets `#fetchedAt`. After
    // a successful refresh the index is already there, and the file is not read.
    this.#index ??= this.#readCache();
    if (now - this.#fetchedAt >= TTL_MS) void this.refresh(now);
    return this.#index;
  }

  #readCache(): PriceIndex {
    const cache = tryReadJsonFileSync(this.#cacheFile);
    if (!isRecord(cache) || !isRecord(cache.data) || typeof cache.fetchedAt !== 'number') return new Map();
    this.#fetchedAt = cache.fetchedAt;
    return buildPriceIndex(cache.data as PriceTable);
  }

  /** Never fails. */
  refresh(now = Date.now()): Promise<void> {
    // Callers that come during a refresh share its promise, and their own `now` is not used.
    // Clearing the field at the end lets a later call fetch again.
    this.#refreshing ??= this.#fetchFirst(now).finally(() => (this.#refreshing = undefined));
    return this.#refreshing;
  }

  async #fetchFirst(now: number): Promise<void> {
    for (const source of this.#sources) {
      try {
        const data = await fetchFeed(source);
        if (!data) continue;
        // Set before the file is written, so a failing disk still leaves the new prices in memory.
        // If no address yields prices, the old index and its age stay, and the next getIndex tries
        // again.
        this.#index = buildPriceIndex(data);
        this.#fetchedAt = now;
        await mkdir(dirname(this.#cacheFile), { recursive: true });
        return await atomicWriteFile(this.#cacheFile, JSON.stringify({ fetchedAt: now, source, data }));
      } catch (error) {
        debug('[air] No prices from', source, error);
      }
    }
  }
}
