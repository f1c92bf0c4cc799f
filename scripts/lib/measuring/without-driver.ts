import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';

/**
 * The test driver has the browser record every request and its answer, which a user's window doesn't. This ends the
 * driver's connection, and answers a way to run one script after another in the page that switches nothing on.
 */
export async function leaveDriver(home: TestHome, page: Page): Promise<(expression: string) => Promise<unknown>> {
  const { targetInfo } = await (await page.context().newCDPSession(page)).send('Target.getTargetInfo');
  await page.context().browser()?.close();
  const [port] = readFileSync(join(home.configDir, 'browser/app/DevToolsActivePort'), 'utf8').split('\n');
  const socket = new WebSocket(`ws://127.0.0.1:${port}/devtools/page/${targetInfo.targetId}`);
  await once(socket, 'open');
  return async (expression) => {
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression, awaitPromise: true } }));
    const [{ data }] = await once(socket, 'message');
    const { result } = JSON.parse(data);
    if (!result || result.exceptionDetails) throw new Error(`The script failed: ${data}`);
    return result.result.value;
  };
}
