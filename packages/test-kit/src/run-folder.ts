import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { plainBrowser } from './plain-browser.ts';

/** Gathers every temporary folder of a test run in one, since workers are killed before they could clean up. */
export default function setUp(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'velto-run-'));
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder;
  if (process.platform !== 'win32') process.env.VELTO_BROWSER = plainBrowser(folder);
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
}
