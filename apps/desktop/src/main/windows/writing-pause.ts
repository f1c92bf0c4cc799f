import type { Page } from '../shell/types.ts';

const PAUSE_MS = 1000;
/** An agent on another server is answered within 30 s. */
const LONGEST_WAIT_MS = 20_000;
const KEY_COUNT = { expression: "performance.eventCounts.get('keydown')" };

async function countKeys(page: Pick<Page, 'cdp'>): Promise<number | undefined> {
  const answer = await page.cdp('Runtime.evaluate', KEY_COUNT).catch(() => undefined);
  return (answer as { result?: { value?: number } } | undefined)?.result?.value;
}

/** Settles when nobody is in the middle of a sentence in this window. */
export async function writingPause(page?: Pick<Page, 'cdp'> | null): Promise<void> {
  let known = page && (await countKeys(page));
  for (let waited = 0; page && known && waited < LONGEST_WAIT_MS; waited += PAUSE_MS) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    const count = await countKeys(page);
    if (count === known) return;
    known = count;
  }
}
