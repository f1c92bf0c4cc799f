import { Script } from 'node:vm';
import { APP_HOST_NAME } from '@velto/server-core/transport/window-origin';
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { isCredentialField } from '@velto/session-tools-core/browser/guards';
import type { Frame, Page as DriverPage } from 'puppeteer-core';
import { describeFields, emptyFields, findFilledFields } from './in-page.js';

/**
 * The page may have led to the application's address since the pane looked, so the script itself looks once more. Its
 * block keeps its functions from replacing the page's before that, and a text that compiles alone can't close the
 * block.
 */
export function outsideTheApplication(expression: string): string {
  void new Script(expression);
  const refusal = `throw new Error('No web page is open. Use "navigate" first.')`;
  return `if (location.hostname === '${APP_HOST_NAME}') ${refusal}; {\n${expression}\n}`;
}

/**
 * Looks from a world of the driver's own: in the page's, an earlier script could have changed what the fields answer.
 */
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
  const [outcome] = await Promise.allSettled([page.evaluate(outsideTheApplication(expression))]);
  // The script may have led to another page.
  if (await holdsCredentials(page, { empty: true }).catch(() => false)) return { isRefused: true };
  if (outcome.status === 'rejected') throw outcome.reason;
  return { value: outcome.value };
}
