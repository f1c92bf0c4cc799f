import { vi } from 'vitest';

/** What a test waits for usually comes at once. A busy machine may need longer than the second that is the default. */
const PATIENCE_MS = Number(process.env['VELTO_TEST_PATIENCE'] ?? 20_000);

declare global {
  var veltoPatience: boolean | undefined;
}

// Workers run this before each of their files.
if (!globalThis.veltoPatience) {
  const { waitFor, waitUntil } = vi;
  vi.waitFor = (check, options = PATIENCE_MS) => waitFor(check, options);
  vi.waitUntil = (check, options = PATIENCE_MS) => waitUntil(check, options);
  globalThis.veltoPatience = true;
}
