/*
 * Checks the way from a tool's result to its cost: the order of stated, metered and flat price,
 * the refresh and caching of the price list, and a result whose figures have to be read back from
 * a file.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getSessionPath } from '../../sessions/paths.ts';
import {
  extractAssetsFromStructuredJson,
  formatStructuredMediaExtractionMessage,
} from '../../utils/large-response/json-assets.ts';
import { resolvePricingResult } from './index.ts';
import { PriceList } from './price-list.ts';
import { buildPriceIndex } from './prices.ts';
import { computeToolCallCostUsd } from './tool-cost.ts';

/**
 * No other case comes to 7, so a 7 means that neither a stated nor a metered cost was found.
 */
const FLAT = 7;
/**
 * The wrong choice would show in the sums: 100 if `host/text` took the bare name from `text`, 900
 * if the later painter won.
 */
const index = buildPriceIndex({
  'host/text': { input_cost_per_token: 100 },
  text: { input_cost_per_token: 1, output_cost_per_token: 2 },
  'first/painter': { output_cost_per_token: 1, output_cost_per_image: 40 },
  'second/painter': { output_cost_per_image: 900 },
});
const usage = '"usage": { "prompt_tokens": 1000, "completion_tokens": 500 }';
const pictures = '"candidatesTokenCount": 500, "candidatesTokensDetails": [{ "modality": "IMAGE", "tokenCount": 300 }]';

// The text model costs 1000 × 1 + 500 × 2 = 2000, and two pictures cost 2 × 40 = 80. Of 500 output
// tokens 300 are for images, so 200 × 1 plus one picture at 40 gives 240. `1e999` parses to
// Infinity, which is not accepted as a figure.
it.each([
  [`{ "model": "text", ${usage}, "meta": { "cost_usd": 3 } }`, 3],
  [`{ "model": "Text", ${usage} }`, 2000],
  [`{ "model": "unknown", ${usage} }`, FLAT],
  ['{ "model": "painter", "data": [{ "url": "a" }, { "url": "b" }] }', 80],
  [`{ "modelVersion": "painter", "usageMetadata": { ${pictures} } }`, 240],
  ['{ "cost_usd": -1 }', FLAT],
  ['{ "cost_usd": 1e999 }', FLAT],
  ['{ "model": "text", "usage": { "input_tokens": 1e999 } }', FLAT],
  ['no JSON', FLAT],
])('prices the result %s at %d', (toolResult, cost) => {
  expect(computeToolCallCostUsd({ toolResult }, () => index, FLAT)).toBe(cost);
});

it('passes over an address without prices, shares one refresh, and keeps the list for a day', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'prices-'));
  const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    if (url === 'down') throw new Error('Offline');
    return Response.json(url === 'good' ? { m: { input_cost_per_token: 1, other: 2 } } : { message: 'Slow down' });
  });
  onTestFinished(() => {
    fetched.mockRestore();
    rmSync(folder, { recursive: true });
  });
  const open = () => new PriceList(['down', 'empty', 'good'], join(folder, 'prices.json'));
  const first = open();
  await Promise.all([first.refresh(0), first.refresh(0)]);
  const second = open();
  // At time 1 the file written at 0 is still fresh, so the count stays at 3: one call for each
  // address, although refresh was called twice.
  expect(second.getIndex(1).get('m')).toEqual({ input_cost_per_token: 1 });
  expect(fetched).toHaveBeenCalledTimes(3);
  expect(second.getIndex(25 * 60 * 60_000).has('m')).toBe(true);
  // After 25 hours the old prices are still returned, while the refresh has already made its first
  // call.
  expect(fetched).toHaveBeenCalledTimes(4);
  // Joins the refresh under way, so that it ends before the mock is restored and the folder
  // removed.
  await second.refresh();
});

it('finds the figures of a result whose pictures were taken out, also in a folder with a blank in its name', () => {
  const root = mkdtempSync(join(tmpdir(), 'Jane Doe '));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const folder = getSessionPath(root, 'session');
  mkdirSync(folder, { recursive: true });
  const picture = Buffer.from('\x89PNG\r\n\x1a\n'.padEnd(900, 'x'), 'latin1').toString('base64');
  const result = JSON.stringify({ cost_usd: 3, picture: `data:image/png;base64,${picture}` });
  const notice = formatStructuredMediaExtractionMessage(extractAssetsFromStructuredJson(result, folder, 'paint')!);
  const toolResult = resolvePricingResult(root, 'session', notice);
  expect(computeToolCallCostUsd({ toolResult }, () => index, FLAT)).toBe(3);
});
