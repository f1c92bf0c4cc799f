// What an agent's process loads before its own script (`node --require`): from then on its requests are watched.
import { debugLog } from './interceptor/debug-log.ts';
import { interceptedFetch, originalFetch } from './interceptor/intercepted-fetch.ts';

/** The members of the runtime's own function stay reachable through ours. */
export const fetchProxy: typeof fetch = new Proxy(interceptedFetch as typeof fetch, {
  get: (own, name) => Reflect.get(name in originalFetch ? originalFetch : own, name) as unknown,
});

if (process.env.VELTO_INTERCEPTOR_DISABLE_AUTO_INSTALL !== '1') {
  globalThis.fetch = fetchProxy;
  debugLog('Unified fetch interceptor installed');
}
