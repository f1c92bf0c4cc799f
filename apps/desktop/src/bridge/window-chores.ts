import type { BridgeNative } from './contract.ts';

/** Keeps the title that the shell gives the window, and passes on the page's log and what nothing in it caught. */
export function keepWindow(native: Pick<BridgeNative, 'send' | 'on'>): void {
  native.on('__window:title', pinTitle);
  window.addEventListener('error', ({ message, error, tags }: ErrorEvent & { tags?: Record<string, string> }) => {
    native.send('__window:error', { message, stack: stackOf(error), tags });
  });
  window.addEventListener('velto:log', (event) => native.send('__window:log', (event as CustomEvent).detail));
  window.addEventListener('unhandledrejection', ({ reason }) => {
    native.send('__window:error', { message: String(reason), stack: stackOf(reason) });
  });
}

const titleOfDocument = Object.getOwnPropertyDescriptor(Document.prototype, 'title');

function pinTitle(title: string): void {
  const apply = () => titleOfDocument?.set?.call(document, title);
  Object.defineProperty(document, 'title', { get: () => title, set: () => {}, configurable: true });
  apply();
  // The page's own <title> is parsed later than this script runs.
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', apply, { once: true });
}

function stackOf(error: unknown): string | undefined {
  return error instanceof Error ? error.stack : undefined;
}
