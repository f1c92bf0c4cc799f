import type { BridgeNative } from './contract.ts';

/** What the shell needs done inside the page. */
export function keepWindow(native: Pick<BridgeNative, 'send' | 'on'>): void {
  objectToClosing();
  native.on('__window:title', pinTitle);
  window.addEventListener('error', ({ message, error }) => {
    native.send('__window:error', { message, stack: stackOf(error) });
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    native.send('__window:error', { message: String(reason), stack: stackOf(reason) });
  });
}

/** An objection makes the browser ask, and so the shell hears that the user closes the window. */
function objectToClosing(): void {
  let isNavigating = false;
  const { navigation } = window;
  navigation?.addEventListener('navigate', ({ destination, signal }) => {
    isNavigating = !destination.sameDocument;
    signal.addEventListener('abort', () => (isNavigating = false));
  });
  window.addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault();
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
