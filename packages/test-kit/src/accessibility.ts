import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What fades in has not yet the colours that it is read in. */
const ANIMATIONS_ENDED = `document.getAnimations().every(
  (animation) => animation.playState !== 'running' || animation.effect.getTiming().iterations === Infinity)`;

/** What keeps somebody from using the page as it stands, one line for each element at fault. */
export async function findBarriers(page: Page, onlyRules?: readonly string[]): Promise<string[]> {
  if (!(await page.evaluate(`'axe' in window`))) await page.evaluate(axe.source);
  await page.waitForFunction(ANIMATIONS_ENDED);
  const options = { resultTypes: ['violations'], iframes: false, runOnly: onlyRules };
  // The guards only hand the focus back to their popup; it never rests on them.
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.run({ exclude: ['[data-base-ui-focus-guard]'] }, ${JSON.stringify(options)})`,
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ html, failureSummary = '' }) => `${id}: ${html} ${failureSummary.replaceAll(/\s+/g, ' ')}`),
    );
}
