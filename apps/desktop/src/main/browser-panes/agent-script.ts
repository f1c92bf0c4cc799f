import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { isCredentialField } from '@velto/session-tools-core/browser/guards';
import type { Frame, Page as DriverPage } from 'puppeteer-core';
import { describeFields, emptyFields, findFilledFields } from './in-page.js';

/** Looks from a world of the driver's own: in the page's, an earlier script could have changed what the fields answer. */
async function holdsCredentials(page: DriverPage, { empty = false } = {}): Promise<boolean> {
  const world = (page.mainFrame() as Frame & { isolatedRealm(): Pick<Frame, 'evaluateHandle'> }).isolatedRealm();
  await using fields = await world.evaluateHandle(findFilledFields);
  const indexes = (await fields.evaluate(describeFields)).flatMap((field, index) =>
    isCredentialField(field) ? [index] : [],
  );
  if (empty && indexes.length > 0) await fields.evaluate(emptyFields, indexes);
  return indexes.length > 0;
}

/** No script runs beside a credential that was entered, and one that appears while it runs doesn't stay. */
export async function runAgentScript(page: DriverPage, expression: string): ReturnType<PageOperations['runScript']> {
  if (await holdsCredentials(page)) return { isRefused: true };
  const [outcome] = await Promise.allSettled([page.evaluate(expression)]);
  // The script may have led to another page.
  if (await holdsCredentials(page, { empty: true }).catch(() => false)) return { isRefused: true };
  if (outcome.status === 'rejected') throw outcome.reason;
  return { value: outcome.value };
}
