// Nothing in a start takes as long as the browser, so it is started before the rest of the application is loaded.
// This file is bundled apart, with copies of what it imports: keep that little, and free of state (no log).
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { PAGES_FOLDER } from './host/paths.ts';
import { readProxyRulesForStart } from './services/proxy-rules.ts';
import { type Claim, claimShell } from './shell/claim.ts';
import { restoredPageAddress } from './windows/page-address.ts';
import { readFirstWindow } from './windows/window-state-file.ts';

/** Null when another instance runs already; it was given our arguments. */
export function takeFirstSteps(argv: string[]): Promise<Claim | null> {
  const saved = readFirstWindow();
  return claimShell({
    configDir: CONFIG_DIR,
    pagesFolder: PAGES_FOLDER,
    argv,
    browser: {
      executable: process.env['VELTO_BROWSER'] || 'chromium',
      debugPort: process.env['VELTO_BROWSER_DEBUG_PORT'],
      proxy: readProxyRulesForStart(),
    },
    firstWindow: saved?.bounds,
    firstPage: (page) => (saved?.url && restoredPageAddress(page, saved.url)) || page,
  });
}

/** On macOS the browser and its settings may be named by the login shell. */
export const canGoAhead: boolean = process.platform !== 'darwin';
