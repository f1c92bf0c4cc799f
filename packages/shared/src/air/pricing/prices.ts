/*
 * Turns the raw public price list into a lookup by model name. slimFeed cuts the list down to a
 * table small enough to store, buildPriceIndex makes a map of such a table, and priceForModel
 * reads it. Building and reading normalise names alike, so that case and outer blanks do not
 * matter.
 */
import { isRecord } from '../../utils/is-record.ts';

const PRICE_FIELDS = [
  'input_cost_per_token',
  'output_cost_per_token',
  'cache_read_input_token_cost',
  'output_cost_per_image',
  'output_cost_per_image_token',
  'input_cost_per_image',
  'output_cost_per_second',
  'input_cost_per_second',
] as const;

/** US dollars for each unit. */
export type PriceRow = Partial<Record<(typeof PRICE_FIELDS)[number], number>> & { mode?: string; provider?: string };
export type PriceTable = Record<string, PriceRow>;
export type PriceIndex = ReadonlyMap<string, PriceRow>;

const normalizeModelKey = (model: string) => model.trim().toLowerCase();
const bareName = (model: string) => model.slice(model.lastIndexOf('/') + 1);

/** Of the large public list, only what has a price. */
export function slimFeed(raw: Record<string, unknown>): PriceTable {
  const rows = Object.entries(raw).flatMap(([model, entry]) => {
    if (!isRecord(entry)) return [];
    const priced = PRICE_FIELDS.filter((field) => typeof entry[field] === 'number');
    const row: PriceRow = Object.fromEntries(priced.map((field) => [field, entry[field]]));
    if (typeof entry.mode === 'string') row.mode = entry.mode;
    if (typeof entry.litellm_provider === 'string') row.provider = entry.litellm_provider;
    // An entry with only a mode or a provider is dropped. A price of 0 is a number too, so it
    // stays.
    return priced.length > 0 ? [[model, row] as const] : [];
  });
  return Object.fromEntries(rows);
}

/** A full name wins over a bare one, and among bare names the first. */
export function buildPriceIndex(table: PriceTable): PriceIndex {
  const rows = Object.entries(table).map(([model, row]) => [normalizeModelKey(model), row] as const);
  const index = new Map(rows);
  // Runs once all full names are in. With `host/text` at 100 and `text` at 1, `text` stays at 1;
  // with only `first/painter` and `second/painter`, `painter` gets the row of the first.
  for (const [model, row] of rows) {
    const bare = bareName(model);
    if (bare && !index.has(bare)) index.set(bare, row);
  }
  return index;
}

/**
 * A name with an unknown prefix falls back to its last part: `other/text` finds `text`.
 */
export function priceForModel(index: PriceIndex, model: string | undefined): PriceRow | undefined {
  const key = normalizeModelKey(model ?? '');
  return index.get(key) ?? index.get(bareName(key));
}
