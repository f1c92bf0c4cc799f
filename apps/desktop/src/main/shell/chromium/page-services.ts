import type { Page } from '../types.ts';

/** The browser asks its user before it grants these; here the user already asked for them in our settings. */
type Grant = (origin: string, permission: string) => Promise<unknown>;

/** A notification of the web, for desktops without a program for them; answers whether one was shown. */
export async function notifyFromPage(
  page: Page,
  grant: Grant,
  { title, body, onClick }: { title: string; body: string; onClick(): void },
): Promise<boolean> {
  await grant(new URL(page.url()).origin, 'notifications');
  const expression = `new Promise((answer) => {
    const shown = new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} });
    shown.onclick = () => answer('clicked');
    shown.onclose = () => answer('closed');
    shown.onerror = () => answer('failed');
  })`;
  const answer = await page.cdp('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
  const { value } = (answer as { result: { value?: string } }).result;
  if (value === 'clicked') onClick();
  return value !== 'failed';
}

/** Keeps the display awake through a visible page; answers the function that ends it. */
export async function wakeFromPage(page: Page, grant: Grant): Promise<(() => void) | null> {
  await grant(new URL(page.url()).origin, 'screen-wake-lock');
  const expression = `navigator.wakeLock.request('screen')`;
  const answer = await page.cdp('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true });
  const { result, exceptionDetails } = answer as { result: { objectId?: string }; exceptionDetails?: object };
  if (exceptionDetails || !result.objectId) return null;
  const release = { objectId: result.objectId, functionDeclaration: 'function () { this.release(); }' };
  return () => void page.cdp('Runtime.callFunctionOn', release).catch(() => {});
}

/** The press on the microphone button is the consent. At each load, since a restarted browser has forgotten it. */
export function allowDictation(page: Page, url: string, grant: Grant, report: (error: unknown) => void): void {
  const { origin, protocol } = new URL(url);
  if (protocol === 'http:') page.on('loaded', () => void grant(origin, 'microphone').catch(report));
}
